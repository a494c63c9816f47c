/*
 * Both methods of this client reject with an error and contact no server.
 */
import type { ListedModel, ModelClient } from '../client';

export class LmStudioProvider implements ModelClient {
  async generate(): Promise<void> {
    throw new Error('not yet');
  }

  async listModels(): Promise<ListedModel[]> {
    throw new Error('not yet');
  }
}
