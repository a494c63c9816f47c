/*
 * Turns the requests of react-admin into calls of the bridge object that has the resource's name.
 * Reading, creating, updating and deleting all go through `ask`, which finds the method and
 * reports a failure before it passes it on. `getMany` is put together from single reads, and the
 * remaining bulk operations give empty answers without asking the bridge.
 */
import type { DataProvider } from 'react-admin';
import { bridge } from '../bridge';
import { reportCrash } from '../diagnostics/crash-reports';

/** The names of the records in the bridge. */
type DataProviderResource = keyof typeof bridge;

type Action = 'getList' | 'getOne' | 'create' | 'update' | 'delete';
type Member = (...args: unknown[]) => Promise<unknown>;

async function ask(resource: string, action: Action, ...args: unknown[]) {
  // This check is outside the `try`, so an unknown resource is thrown to the caller but not
  // reported as a crash.
  if (!(resource in bridge)) throw new Error(`Unknown resource: ${resource}`);
  const members = bridge[resource as DataProviderResource] as unknown as Record<Action, Member>;
  try {
    // Without `await`, a rejected promise would leave the function past the `catch` and never be
    // reported.
    return await members[action](...args);
  } catch (error) {
    reportCrash(error, {
      tags: { 'api.resource': resource, 'api.action': action },
      contexts: { api: { resource, action } },
    });
    // The same error goes on, so the caller still gets its message.
    throw error;
  }
}

/** The data provider of react-admin. Each resource is the bridge object of the same name. */
export const dataProvider = {
  getList: (resource: string, params: unknown) => ask(resource, 'getList', params),
  getOne: (resource: string, { id }: { id: unknown }) => ask(resource, 'getOne', id),
  create: (resource: string, { data }: { data: unknown }) => ask(resource, 'create', data),
  update: (resource: string, { id, data }: { id: unknown; data: unknown }) =>
    ask(resource, 'update', id, data),
  delete: (resource: string, { id }: { id: unknown }) => ask(resource, 'delete', id),

  async getMany(resource: string, { ids }: { ids: unknown[] }) {
    // The reads run side by side, and one that is rejected rejects the whole request. A record
    // whose `data` is null is merely left out, so the answer can be shorter than `ids`.
    const answers = await Promise.all(ids.map((id) => ask(resource, 'getOne', id)));
    return { data: answers.map((answer) => (answer as { data: unknown }).data).filter(Boolean) };
  },
  // The library requires these operations too, but no screen uses them.
  getManyReference: async () => ({ data: [], total: 0 }),
  updateMany: async () => ({ data: [] }),
  deleteMany: async () => ({ data: [] }),
} as unknown as DataProvider;
