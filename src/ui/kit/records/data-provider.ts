import type { DataProvider } from 'react-admin';
import { bridge } from '../bridge';
import { reportCrash } from '../diagnostics/crash-reports';

/** The names of the records in the bridge. */
type DataProviderResource = keyof typeof bridge;

type Action = 'getList' | 'getOne' | 'create' | 'update' | 'delete';
type Member = (...args: unknown[]) => Promise<unknown>;

async function ask(resource: string, action: Action, ...args: unknown[]) {
  if (!(resource in bridge)) throw new Error(`Unknown resource: ${resource}`);
  const members = bridge[resource as DataProviderResource] as unknown as Record<Action, Member>;
  try {
    return await members[action](...args);
  } catch (error) {
    reportCrash(error, {
      tags: { 'api.resource': resource, 'api.action': action },
      contexts: { api: { resource, action } },
    });
    throw error;
  }
}

const each = async <Id, Answer>(ids: readonly Id[], request: (id: Id) => Promise<unknown>) =>
  (await Promise.all(ids.map(request))) as Answer[];

/** The data provider of react-admin. Each resource is the bridge object of the same name. */
export const dataProvider = {
  getList: (resource: string, params: unknown) => ask(resource, 'getList', params),
  getOne: (resource: string, { id }: { id: unknown }) => ask(resource, 'getOne', id),
  create: (resource: string, { data }: { data: unknown }) => ask(resource, 'create', data),
  update: (resource: string, { id, data }: { id: unknown; data: unknown }) =>
    ask(resource, 'update', id, data),
  delete: (resource: string, { id }: { id: unknown }) => ask(resource, 'delete', id),

  async getMany(resource: string, { ids }: { ids: unknown[] }) {
    const answers = await each<unknown, { data: unknown }>(ids, (id) => ask(resource, 'getOne', id));
    return { data: answers.map(({ data }) => data).filter((record) => record !== null) };
  },
  getManyReference(
    resource: string,
    { target, id, filter, ...params }: { target: string; id: unknown; filter?: object },
  ) {
    return ask(resource, 'getList', { ...params, filter: { ...filter, [target]: id } });
  },
  async updateMany(resource: string, { ids, data }: { ids: unknown[]; data: unknown }) {
    await each(ids, (id) => ask(resource, 'update', id, data));
    return { data: ids };
  },
  async deleteMany(resource: string, { ids }: { ids: unknown[] }) {
    await each(ids, (id) => ask(resource, 'delete', id));
    return { data: ids };
  },
} as unknown as DataProvider;
