import type { ProviderConnection } from '#shared/records/models';
import type { LlmProvidersModel } from '../connections';
import { testConnection } from './test-connection';

/** Tests connections. A second request for the same connection shares the running test. */
export class LlmProviderConnectionTester {
  private readonly inFlight = new Map<string, Promise<ProviderConnection>>();

  /** `onTested` is called after every test, before its promise settles. */
  constructor(
    private readonly connections: LlmProvidersModel,
    private readonly onTested: (connectionId: string) => void,
  ) {}

  testConnection(id: string): Promise<ProviderConnection> {
    const runningTest = this.inFlight.get(id);
    if (runningTest) return runningTest;
    const test = testConnection(this.connections, id)
      .finally(() => this.onTested(id))
      .finally(() => this.inFlight.delete(id));
    this.inFlight.set(id, test);
    return test;
  }
}
