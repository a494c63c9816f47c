/*
 * Sends the copy request, reports the outcome, and on success refreshes the writer's prompts
 * before it hands the id of the copy to the caller.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { useWholeList } from '../../kit/records/whole-list';
import { byName } from '../use-prompts';

/** Copies a library prompt with all components that it needs. Components that the writer already has are not copied. */
export function useAddToMyPrompts(onAdded: (promptId: string) => void) {
  const translate = useTexts();
  const notify = useNotify();
  const client = useQueryClient();
  const { data: ownPrompts = [] } = useWholeList('prompts', byName);
  const [addingId, setAddingId] = useState<string | null>(null);
  const add = async (libraryPromptId: string) => {
    setAddingId(libraryPromptId);
    try {
      const { data: prompt } = await bridge.promptLibrary.addToMyPrompts(libraryPromptId);
      // `ownPrompts` is the list from the render that created this `add`, so it does not contain
      // the new copy yet.
      const wasThere = ownPrompts.some(({ id }) => id === prompt.id);
      notify(`prompts.library.${wasThere ? 'addedBefore' : 'addedPrompt'}`, {
        type: 'success',
        messageArgs: { name: prompt.name },
      });
      // Matches queries whose key starts with 'prompts'. The library's own queries start with
      // 'promptLibrary' and stay as they are.
      client.invalidateQueries({ queryKey: ['prompts'] });
      onAdded(prompt.id);
    } catch (error) {
      notify(messageOf(error) || translate('prompts.library.addError'), { type: 'error' });
    }
    // Reached after success and failure alike, because the `catch` does not throw again.
    setAddingId(null);
  };
  return { addingId, add };
}
