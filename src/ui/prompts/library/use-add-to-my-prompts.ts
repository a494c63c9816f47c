import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';

/** Copies a library prompt with all components that it needs. Components that the writer already has are not copied. */
export function useAddToMyPrompts(onAdded: (promptId: string) => void) {
  const translate = useTexts();
  const notify = useNotify();
  const client = useQueryClient();
  const [addingId, setAddingId] = useState<string | null>(null);
  const add = async (libraryPromptId: string) => {
    setAddingId(libraryPromptId);
    try {
      const { data: prompt } = await bridge.promptLibrary.addToMyPrompts(libraryPromptId);
      notify('prompts.library.addedPrompt', { type: 'success', messageArgs: { name: prompt.name } });
      client.invalidateQueries({ queryKey: ['prompts'] });
      onAdded(prompt.id);
    } catch (error) {
      notify(messageOf(error) || translate('prompts.library.addError'), { type: 'error' });
    }
    setAddingId(null);
  };
  return { addingId, add };
}
