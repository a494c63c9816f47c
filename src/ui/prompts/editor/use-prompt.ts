import { useQuery } from '@tanstack/react-query';
import { useMemo, useRef } from 'react';
import { useNotify } from 'react-admin';
import type { Prompt, PromptPatch } from '#shared/records/prompts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import {
  type Change,
  newId,
  ordered,
  useChange,
  useChangesOfOne,
  useCreation,
  withFields,
  withNew,
  without,
} from '../../kit/records/pending-changes';

export function usePrompt(promptId: string) {
  const select = useChangesOfOne<Prompt>('prompts', promptId);
  return useQuery({
    queryKey: ['prompts', 'getOne', { id: promptId }],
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
    queryFn: async () => (await bridge.prompts.getMissingContext(promptId)).data,
  });
  return data;
}

interface NamedForm<Value> {
  value: Value;
  change: (change: (current: Value) => Value) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
}

/**
 * The focus handlers for the text fields of a form with a required name. The old name returns if the writer leaves its
 * field empty. Without this, the form could not be saved, and the writer could not leave the page.
 */
export function useRequiredName<Value extends { name: string }>(form: NamedForm<Value>) {
  const { value, change, focusHandlers } = form;
  const before = useRef(value.name);
  return {
    onFocus() {
      before.current = value.name;
      focusHandlers.onFocus();
    },
    onBlur() {
      if (!value.name.trim()) change((current) => ({ ...current, name: before.current }));
      focusHandlers.onBlur();
    },
  };
}

type PartName = 'messages' | 'inputs' | 'models';
type PartOf<Name extends PartName> = NonNullable<Prompt[Name]>[number];
type PatchOf<Name extends PartName> = Partial<Omit<PartOf<Name>, 'id' | 'promptId'>>;

/** Changes to the messages, inputs or models of a prompt. All but `update` report errors to the writer. */
export interface PartChanges<Name extends PartName> {
  /** Rejects when nothing was saved. Changes with the same `undoGroupId` are one undo step. */
  update: (id: string, patch: PatchOf<Name>, undoGroupId: string) => Promise<void>;
  /** Returns the id of the new part. */
  create: (part: Omit<PatchOf<Name>, 'position'>, notice?: 'Created' | 'Cloned') => string;
  remove: (id: string) => void;
  reorder: (parts: PartOf<Name>[]) => void;
}

/** The requests for one kind of part. Each kind has records of its own, so these have the type `never` here. */
interface PartArea {
  create: (part: never) => Promise<unknown>;
  update: (id: string, patch: never) => Promise<unknown>;
  delete: (id: string) => Promise<unknown>;
}

/** All changes that the editor makes to a prompt. The page shows them at once. */
export function usePromptChanges(promptId: string) {
  const changePrompts = useChange<Prompt[]>('prompts');
  const createPart = useCreation<Prompt[]>('prompts');
  const notify = useNotify();
  return useMemo(() => {
    const notifySuccess = (name: string) =>
      notify(`prompts.notices.${name}`, { type: 'info', autoHideDuration: 2000 });
    const notifyFailure = (name: string, message: string) =>
      notify(`prompts.notices.${name}Failed`, { type: 'warning', messageArgs: { message } });
    const report = (work: Promise<unknown>, name: string) =>
      work.then(
        () => notifySuccess(name),
        (error) => notifyFailure(name, messageOf(error)),
      );

    function changesOf<Name extends PartName>(
      name: Name,
      area: PartArea,
      storeOrder: (ids: string[]) => Promise<unknown>,
    ): PartChanges<Name> {
      type Part = PartOf<Name>;
      const inPrompt =
        (change: Change<Part[]>): Change<Prompt[]> =>
        (prompts) =>
          prompts.map((prompt) =>
            prompt.id === promptId ? { ...prompt, [name]: change((prompt[name] ?? []) as Part[]) } : prompt,
          );
      return {
        async update(id, patch, __undoGroupId) {
          await changePrompts(inPrompt(withFields<Part>(id, patch as Partial<Part>)), () =>
            area.update(id, { ...patch, __undoGroupId } as never),
          );
        },
        create(part, notice = 'Created') {
          const newPart = { id: newId(), promptId, ...part } as unknown as Part;
          createPart({
            show: inPrompt(withNew(newPart)),
            request: () => area.create(newPart as never),
            onStored: () => notifySuccess(`${name}${notice}`),
            onFailure: (message) => notifyFailure(`${name}${notice}`, message),
          });
          return newPart.id;
        },
        remove(id) {
          const removing = changePrompts(inPrompt(without(id)), () => area.delete(id));
          report(removing, `${name}Deleted`);
        },
        reorder(parts) {
          const ids = parts.map(({ id }) => id);
          const sorting = changePrompts(inPrompt(ordered(ids)), () => storeOrder(ids));
          report(sorting, `${name}Reordered`);
        },
      };
    }

    return {
      async update(fields: Omit<PromptPatch, '__undoGroupId'>, __undoGroupId: string) {
        await changePrompts(withFields<Prompt>(promptId, fields), () =>
          bridge.prompts.update(promptId, { ...fields, __undoGroupId }),
        );
      },
      messages: changesOf('messages', bridge.promptMessages, (orderedMessageIds) =>
        bridge.promptMessages.reorder({ promptId, orderedMessageIds }),
      ),
      inputs: changesOf('inputs', bridge.promptInputs, (orderedInputIds) =>
        bridge.promptInputs.reorder({ promptId, orderedInputIds }),
      ),
      models: changesOf('models', bridge.promptModels, (orderedIds) =>
        bridge.promptModels.reorder({ promptId, orderedIds }),
      ),
    };
  }, [promptId, changePrompts, createPart, notify]);
}
