/*
 * Puts mocks in place of the global `scenes` object and checks which arguments the data provider
 * hands to them and what it makes of their answers and errors. The tests share the mocks, so the
 * recorded calls are cleared after each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dataProvider } from './data-provider';

const scenes = {
  getList: vi.fn(async () => ({ data: [{ id: 'S' }], total: 1 })),
  getOne: vi.fn(async (id: string) => ({ data: id === 'gone' ? null : { id } })),
  create: vi.fn(async (data: object) => ({ data })),
  update: vi.fn(async (id: string, data: object) => ({ data: { id, ...data } })),
  delete: vi.fn(async (id: string) => ({ data: { id } })),
};
beforeEach(() => vi.stubGlobal('scenes', scenes));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

test('a request contains only the id and the changed fields', async () => {
  const previousData = { id: 'S', subtitle: 'Old' };
  // `previousData` and `meta` must not get through: the expectation compares the whole list of
  // arguments.
  await dataProvider.update('scenes', { id: 'S', data: { subtitle: 'New' }, previousData, meta: { a: 1 } });
  expect(scenes.update).toHaveBeenCalledWith('S', { subtitle: 'New' });
  await dataProvider.create('scenes', { data: { chapterId: 'C' }, meta: { a: 1 } });
  expect(scenes.create).toHaveBeenCalledWith({ chapterId: 'C' });
  expect(await dataProvider.getOne('scenes', { id: 'gone' })).toEqual({ data: null });
  expect(scenes.getOne).toHaveBeenCalledWith('gone');
});

test('several records are read with one request each', async () => {
  // The mock answers with null for "gone", so three ids give two records, still in the order of
  // the ids.
  expect(await dataProvider.getMany('scenes', { ids: ['S', 'gone', 'T'] })).toEqual({
    data: [{ id: 'S' }, { id: 'T' }],
  });
});

test('an error keeps the message of the program', async () => {
  // Only the next call is refused; after it the mock answers as before.
  scenes.delete.mockRejectedValueOnce(new Error('Scene not found'));
  await expect(dataProvider.delete('scenes', { id: 'S' })).rejects.toThrow('Scene not found');
  await expect(dataProvider.getOne('ghosts', { id: 'S' })).rejects.toThrow('Unknown resource: ghosts');
});
