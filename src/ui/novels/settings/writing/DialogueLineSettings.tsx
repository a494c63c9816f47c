/*
 * Lets the writer choose the prompt for lines of dialogue. The field shows the saved prompt or, if
 * none is saved, the one that resolveDialogueLinePrompt finds for these settings.
 */
import { useTexts } from '../../../i18n/use-texts';
import { resolveDialogueLinePrompt } from '../../../prompts/dialogue-line-prompt';
import { usePrompts } from '../../../prompts/use-prompts';
import { PromptChoice } from './PromptChoice';
import { SettingsCard, useSavedSettings } from './SettingsCard';

/** The setting for the prompt with which a floater writes a line of dialogue. */
export function DialogueLineSettingsSection({ novelId }: { novelId: string }) {
  const text = useTexts('novels.settings.dialogueLine');
  return (
    <SettingsCard novelId={novelId} text={text} description={text('description_action_command')}>
      <Fields novelId={novelId} />
    </SettingsCard>
  );
}

/**
 * Passes no noneOption to PromptChoice, so the writer can switch to another prompt but cannot go
 * back to none.
 */
function Fields({ novelId }: { novelId: string }) {
  const text = useTexts('novels.settings.dialogueLine');
  const prompts = usePrompts('dialogue_line');
  const settings = useSavedSettings(novelId, 'dialogueLineSettings', { delay: 300 });
  // A saved id wins even if its prompt was deleted, and PromptChoice then shows missingPromptHelp.
  // A prompt found as a fallback is only displayed and is not saved until the writer chooses one.
  const { promptId } = settings.value;
  return (
    <PromptChoice
      label={text('promptLabel')}
      prompts={prompts}
      value={promptId ?? resolveDialogueLinePrompt(settings.value, prompts ?? [])?.id ?? null}
      onChange={(chosen) => settings.change({ promptId: chosen })}
      help={text(prompts?.length === 0 ? 'noPrompts' : 'promptHelp')}
      missingHelp={text('missingPromptHelp')}
    />
  );
}
