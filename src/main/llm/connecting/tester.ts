import type { ProviderConnection } from '#shared/records/models';
import type { LlmProvidersModel } from '../connections';
import { testConnection } from './testing';

/** Tests connections, each once at a time: a second request shares the outcome of the test that is under way. */
export class LlmProviderConnectionTester {
  private readonly connections: LlmProvidersModel;
  private readonly onTested: (connectionId: string) => void;
  private readonly inFlight = new Map<string, Promise<ProviderConnection>>();

  /** `onTested` is called before the outcome is told, whatever it is. */
  constructor(connections: LlmProvidersModel, onTested: (connectionId: string) => void) {
    this.connections = connections;
    this.onTested = onTested;
  }

  testConnection(id: string): Promise<ProviderConnection> {
    const running = this.inFlight.get(id);
    if (running) return running;
    const test = testConnection(this.connections, id)
      .finally(() => this.onTested(id))
      .finally(() => this.inFlight.delete(id));
    this.inFlight.set(id, test);
    return test;
  }
}
