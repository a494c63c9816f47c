import { useNotify } from 'react-admin';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import type { ChatConversation, ChatConversationPatch, ChatSessionSelection } from '#shared/records/chat';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { connectionsFingerprint } from '../../models/model-options';
import { useModels } from '../../models/use-models';
import type { PromptSelectorProps } from '../../prompts/choices/PromptSelector';
import { useAttempt } from '../notify-failures';
import { chooseChatModel } from './chat-model';
import { useChatPrompt } from './chat-prompt';
import { useSessionSelection } from './session-selection';

/**
 * The prompt, the model and the reasoning effort for the next reply. A choice applies to this chat and to new chats.
 */
export function useChatChoices(conversation: ChatConversation | null, isEnabled: boolean) {
  const translate = useTexts();
  const notify = useNotify();
  const attempt = useAttempt();
  const models = useModels();
  const { selection, select } = useSessionSelection();
  const prompts = useChatPrompt(conversation, selection.promptId);
  const isCharacter = conversation?.kind === 'character';
  const conversationModel = conversation && {
    connectionId: conversation.providerConnectionId ?? undefined,
    modelId: conversation.modelId ?? undefined,
  };
  const model = chooseChatModel(models, prompts.prompt, [conversationModel, selection.modelConfig]);
  const effort = selection.reasoningEffort ?? 'medium';

  /** Stores a choice. The program replaces a missing prompt or model by its default. */
  const choose = (choice: Partial<ChatSessionSelection>, ofChat?: ChatConversationPatch) =>
    attempt(async () => {
      await select({ ...selection, ...choice });
      if (conversation && ofChat)
        await bridge.chat.updateConversation({ conversationId: conversation.id, data: ofChat });
    });
  /** The key is null for the provider's default. */
  const chooseModel = (key: string | null) => {
    const option = models.modelOptions.find((offered) => offered.key === key);
    if (key && !option) notify('chat.thread.modelGone', { type: 'warning' });
    const { connectionId = null, modelId = null } = option ?? {};
    const modelConfig = connectionId && modelId ? { connectionId, modelId } : null;
    choose({ modelConfig }, { providerConnectionId: connectionId, modelId });
  };

  const selector: PromptSelectorProps = {
    ...model.shown,
    prompts: prompts.prompts,
    isLoading: prompts.isLoading,
    selectedPromptId: prompts.prompt?.id ?? null,
    onSelect: (promptId) => void choose({ promptId }, { promptId }),
    primaryAction: 'menu',
    showPlayIcon: false,
    onGenerate: () => {},
    isGenerateDisabled: false,
    modelOptions: models.modelOptions,
    onSelectModel: chooseModel,
    onModelMenuOpen: () => models.modelError && models.refreshModels(),
    isModelLoading: models.isModelLoading,
    modelError: models.modelError,
    reasoningControl: model.reasoningControl,
    reasoningEffort: effort,
    onReasoningEffortChange: (reasoningEffort) => void choose({ reasoningEffort }),
    isDisabled: !isEnabled,
    hidePromptMenu: isCharacter,
    allowShrink: true,
    minButtonWidth: 0,
    settingsTooltipLabel: isCharacter ? translate('prompts.selector.chatSettings') : undefined,
  };
  return {
    selector,
    /** Whether the chat's prompt was deleted. The writer must choose another one before asking. */
    isPromptMissing: prompts.isMissing,
    /** The options that are sent with each question. */
    requestOptions: {
      promptId: selector.selectedPromptId,
      modelConfig: model.modelConfig,
      reasoningEffort: chooseReasoningEffort(model.reasoningControl, effort),
    },
    jobOptions: {
      modelSelectionForQueue: model.modelConfig,
      providerLabel: model.providerLabel,
      modelLabel: model.modelLabel,
    },
    /** Changes whenever the context length of a model may have changed. */
    modelsRevision: connectionsFingerprint(models.enabledConnections),
  };
}
