import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';
import { useNotify } from 'react-admin';
import type { One } from '#shared/channels/define';
import type { Prompt, PromptPatch } from '#shared/records/prompts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import {
  type Change,
  newId,
  useChange,
  useChangesOfOne,
  useCreation,
  withNew,
  without,
} from '../../kit/records/pending-changes';
import { usePendingWork } from '../../kit/saving/pending-work';

const promptKey = (id: string) => ['prompts', 'getOne', { id }] as const;

export function usePrompt(promptId: string) {
  const select = useChangesOfOne<Prompt>('prompts', promptId);
  return useQuery({
    queryKey: promptKey(promptId),
    queryFn: async () => (await bridge.prompts.getOne(promptId)).data,
    select,
  });
}

/** The names of included components that do not exist, also those that are included indirectly. */
export function useMissingComponents(promptId: string) {
  const { data = [] } = useQuery({
    queryKey: ['prompts', 'missingComponents', promptId],
    queryFn: async () => (await bridge.prompts.getMissingComponents(promptId)).data,
  });
  return data;
}

/** Parts of the request that the prompt does not pass on to the model. */
export function useOmittedContext(promptId: string) {
  const { data = [] } = useQuery({
    queryKey: ['prompts', 'omittedContext', promptId],
    queryFn: async () => (await bridge.prompts.getUntold(promptId)).data,
  });
  return data;
}

type PartName = 'messages' | 'inputs' | 'models';
type PartOf<Name extends PartName> = NonNullable<Prompt[Name]>[number];
type PatchOf<Name extends PartName> = Partial<Omit<PartOf<Name>, 'id' | 'promptId'>>;

/** Changes to the messages, inputs or models of a prompt. */
export interface PartChanges<Name extends PartName> {
  /** Rejects when nothing was saved. Changes with the same `undoGroupId` are one undo step. */
  update: (id: string, patch: PatchOf<Name>, undoGroupId: string) => Promise<void>;
  /** Returns the id of the new part, which is shown at once. This and the methods below report errors to the writer. */
  create: (part: Omit<PatchOf<Name>, 'position'>) => string;
  remove: (id: string) => Promise<void>;
  reorder: (parts: PartOf<Name>[]) => Promise<void>;
}

export interface PromptChanges {
  update: (patch: PromptPatch, undoGroupId: string) => Promise<void>;
  messages: PartChanges<'messages'>;
  inputs: PartChanges<'inputs'>;
  models: PartChanges<'models'> & { clone: (id: string) => Promise<unknown> };
}

interface PartArea {
  create: (part: never) => Promise<One<unknown>>;
  update: (id: string, patch: never) => Promise<One<unknown>>;
  delete: (id: string) => Promise<unknown>;
}

/** All changes that the editor makes to a prompt. The stored result is put into the cache, without loading it again. */
export function usePromptChanges(promptId: string): PromptChanges {
  const client = useQueryClient();
  const changePrompts = useChange<Prompt[]>('prompts');
  const createPart = useCreation<Prompt[]>('prompts');
  const notify = useNotify();
  const track = usePendingWork(`prompt-${promptId}-parts`);
  const latest = useRef({ notify, track });
  latest.current = { notify, track };
  return useMemo(() => {
    const queryKey = promptKey(promptId);
    const updateCache = (change: (prompt: Prompt) => Prompt) => {
      client.setQueryData<Prompt>(queryKey, (prompt) => prompt && change(prompt));
      client.invalidateQueries({ predicate: (query) => isOutdatedQuery(query.queryKey) });
    };
    /** Runs an action and notifies the writer of its success or failure. */
    const runAndNotify = async <Result>(
      name: string,
      work: () => Promise<Result>,
    ): Promise<Result | undefined> => {
      const { notify, track } = latest.current;
      try {
        const result = await track(work());
        notify(`prompts.notices.${name}`, { type: 'info', autoHideDuration: 2000 });
        return result;
      } catch (error) {
        notify(`prompts.notices.${name}Failed`, {
          type: 'warning',
          messageArgs: { message: messageOf(error) },
        });
        client.invalidateQueries({ queryKey });
      }
    };

    function changesOf<Name extends PartName>(
      name: Name,
      area: PartArea,
      storeOrder: (ids: string[]) => Promise<unknown>,
    ): PartChanges<Name> & { add: (work: Promise<One<unknown>>) => Promise<string> } {
      type Part = PartOf<Name>;
      const inPrompt =
        (change: Change<Part[]>): Change<Prompt[]> =>
        (prompts) =>
          prompts.map((prompt) =>
            prompt.id === promptId ? { ...prompt, [name]: change((prompt[name] ?? []) as Part[]) } : prompt,
          );
      const showParts = (change: (parts: Part[]) => Part[]) =>
        updateCache((prompt) => ({ ...prompt, [name]: change((prompt[name] ?? []) as Part[]) }));
      const add = async (work: Promise<One<unknown>>) => {
        const { data } = await work;
        showParts((parts) => [...parts.filter(({ id }) => id !== (data as Part).id), data as Part]);
        return (data as Part).id;
      };
      return {
        add,
        async update(id, patch, __undoGroupId) {
          const { data } = await area.update(id, { ...patch, __undoGroupId } as never);
          showParts((parts) => parts.map((part) => (part.id === id ? (data as Part) : part)));
        },
        create(part) {
          const made = { id: newId(), promptId, ...part } as unknown as Part;
          const { notify } = latest.current;
          const creating = createPart({
            show: inPrompt(withNew(made)),
            request: () => area.create(made as never),
            onFailure: (message) =>
              notify(`prompts.notices.${name}CreatedFailed`, { type: 'warning', messageArgs: { message } }),
          });
          creating.then(
            () => notify(`prompts.notices.${name}Created`, { type: 'info', autoHideDuration: 2000 }),
            () => undefined,
          );
          return made.id;
        },
        remove: (id) =>
          runAndNotify(`${name}Deleted`, async () => {
            await changePrompts(inPrompt(without(id)), () => area.delete(id));
          }),
        reorder: (parts) =>
          runAndNotify(`${name}Reordered`, async () => {
            const ids = parts.map(({ id }) => id);
            // An answer that is still loading would restore the old order.
            await client.cancelQueries({ queryKey });
            showParts((all) => [...all.filter(({ id }) => !ids.includes(id)), ...parts]);
            await storeOrder(ids);
          }),
      };
    }

    const models = changesOf('models', bridge.promptModels, (orderedIds) =>
      bridge.promptModels.reorder({ promptId, orderedIds }),
    );
    return {
      async update(patch, __undoGroupId) {
        const { data } = await bridge.prompts.update(promptId, { ...patch, __undoGroupId });
        updateCache((prompt) => ({ ...prompt, ...data }));
      },
      messages: changesOf('messages', bridge.promptMessages, (orderedMessageIds) =>
        bridge.promptMessages.reorder({ promptId, orderedMessageIds }),
      ),
      inputs: changesOf('inputs', bridge.promptInputs, (orderedInputIds) =>
        bridge.promptInputs.reorder({ promptId, orderedInputIds }),
      ),
      models: {
        ...models,
        clone: (id) => runAndNotify('modelsCloned', () => models.add(bridge.promptModels.clone({ id }))),
      },
    };
  }, [client, promptId, changePrompts, createPart]);
}

/** Matches lists and missing components. The prompt itself is already up to date. */
const isOutdatedQuery = ([resource, question]: readonly unknown[]) =>
  resource === 'prompts' && question !== 'getOne';
