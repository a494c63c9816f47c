import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';

/** Copies a prompt of the library, with the components it needs. One that the writer has already is used again. */
export function useAddToMyPrompts(onAdded: (promptId: string) => void) {
  const translate = useTranslate();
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
