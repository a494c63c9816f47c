import { useQueryClient } from '@tanstack/react-query';
import { type RefObject, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { parsePath, useNavigate } from 'react-router';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import type { DecoratedGrammarFinding } from '../editor/grammar-marks';
import { isPassiveUiSync, useEditorEvent, useEditorTransactionListener } from '../editor/transactions';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useIsChatWindow } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { useStore } from '../kit/store';
import { announce, useWindowListeners } from '../kit/window-events';
import { scrollBack } from '../novel/keep-in-place';
import { changeAll, findAlike } from './change-all';
import { checkerAround, goToFinding, goToNextFinding, isOnlyFinding, rectOf } from './finding-navigation';
import { type OpenFinding, openCard } from './open-card';
import { replaceFindings } from './replace-findings';
import { hasSpellcheckSettingsAnchor, spellcheckSettingsPath } from './spellcheck-settings';
import type { CheckContext } from './text-checker';
import { learnWord } from './vocabulary';
import { WritingCheckPopover, type WritingCheckPopoverAction } from './WritingCheckPopover';
import { findAgain, type GrammarItem, itemAt, suggestionsInPlace } from './writing-check-items';

/** The card of the open finding, for all texts of the page. */
export function WritingCheckCard() {
  const open = useStore(openCard);
  useOpeningCard();
  return open && <Card open={open} />;
}

const marks = '.spellcheck-misspelled, .grammar-check-finding';

/** Opens the card for a click on marked words, and for F7, which goes from finding to finding. */
function useOpeningCard() {
  const listeners = {
    click({ target }: MouseEvent) {
      const mark = target instanceof Element ? target.closest(marks) : null;
      const checker = mark && checkerAround(mark);
      // The click ended a selection of text.
      if (!checker || getSelection()?.isCollapsed === false) return;
      const position = checker.editor.view.posAtDOM(mark, 0);
      const item = itemAt(checker.editor.state, position, position + 1);
      if (item) openCard.set({ checker, item, isSelected: false });
    },
    keydown(event: KeyboardEvent) {
      if (event.key !== 'F7' || event.ctrlKey || event.metaKey || event.altKey) return;
      if (goToFinding(event.shiftKey ? -1 : 1)) event.preventDefault();
    },
  };
  // Some parts of the page stop their clicks, so they are taken before.
  useWindowListeners(listeners, { capture: true });
}

function Card({ open }: { open: OpenFinding }) {
  const { checker, item } = open;
  const { editor, context } = checker;
  const card = useRef<HTMLDivElement>(null);
  const { preferences } = useNovelPreferences(context.novelId);
  const settings = preferences?.spellcheckSettings;
  const suggestions = suggestionsInPlace(item, editor.state.doc, settings);
  const actions = useActions(open);
  const contextualAction = useChangeAll(open, settings);
  const onSuggestionClick = (text: string) => replaceFindings(editor, [{ ...item, text }]);
  useClosingCard(card, open, () => suggestions.length > 0 && onSuggestionClick(suggestions[0]!));
  return (
    <WritingCheckPopover
      card={card}
      finding={item}
      suggestions={suggestions}
      anchorRect={() => rectOf(editor.view, item)}
      onSuggestionClick={onSuggestionClick}
      onStep={(step) => goToNextFinding(open, step)}
      isOnly={isOnlyFinding(open)}
      contextualAction={contextualAction}
      actions={actions}
    />
  );
}

/**
 * Closes the card after a click elsewhere or Escape. Enter applies the first suggestion if the words are selected, as
 * after F7.
 */
function useClosingCard(
  card: RefObject<HTMLDivElement | null>,
  { checker, isSelected }: OpenFinding,
  applyFirst: () => void,
) {
  const { editor } = checker;
  const { view } = editor;
  const listeners = {
    mousedown({ target }: MouseEvent) {
      const isInside = target instanceof Element && (card.current?.contains(target) || target.closest(marks));
      if (!isInside) openCard.set(null);
    },
    focusin({ target }: FocusEvent) {
      if (![card.current, view.dom].some((element) => element?.contains(target as Node))) openCard.set(null);
    },
    keydown({ key }: KeyboardEvent) {
      const isInText = view.dom.contains(document.activeElement);
      if (key === 'Escape') openCard.set(null);
      else if (key === 'Tab' && isInText) card.current?.querySelector<HTMLElement>('button:enabled')?.focus();
      else if (key === 'Enter' && isInText && isSelected) applyFirst();
      else return false;
      return true;
    },
  };
  useWindowListeners(listeners, { capture: true });
  useEditorTransactionListener(editor, ({ transaction }) => {
    const open = openCard.read();
    if (open?.checker !== checker || !(transaction.docChanged || isPassiveUiSync(transaction))) return;
    // The card stays open while others change the text around its selected words. A new check may no longer have the finding.
    const range = transaction.docChanged ? editor.state.selection : open.item;
    const item = findAgain(editor.state, open.item, range);
    // The card is placed beside the words, which may have moved on the screen until the page scrolls back.
    if (item) scrollBack();
    openCard.set(item ? { ...open, item } : null);
  });
  useEditorEvent(editor, 'leave', () => openCard.set(null));
}

function useChangeAll({ checker, item }: OpenFinding, settings: SpellcheckSettings | null | undefined) {
  const translate = useTexts();
  const sameFindings = item.type === 'spelling' ? undefined : findAlike(checker, item);
  if (!sameFindings) return undefined;
  return {
    label: translate(
      `novels.manuscript.grammarCheckPopover.actions.${sameFindings.label}`,
      sameFindings.values,
    ),
    onClick: () => changeAll(sameFindings.places, settings),
    testId: 'writing-check-contextual-action',
  };
}

function useActions({ checker, item }: OpenFinding): WritingCheckPopoverAction[] {
  const navigate = useNavigate();
  const notify = useNotify();
  const client = useQueryClient();
  const isChatWindow = useIsChatWindow();
  const [isIgnoring, setIgnoring] = useState(false);
  const { novelId, surface } = checker.context;
  const text = useTexts('editor.writingChecks.popover.actions');

  const learn = () => {
    openCard.set(null);
    learnWord(client, novelId!, item.text).catch((error) =>
      notify(messageOf(error) || 'novels.settings.spellcheck.saveError', { type: 'warning' }),
    );
  };
  const ignore = async ({ finding }: GrammarItem) => {
    setIgnoring(true);
    try {
      await keepIgnored(checker.context, finding);
      // The card closes with the mark. The writer may have opened that of another finding in the meantime.
      checker.forget({ finding });
    } catch (error) {
      const failure = 'novels.settings.spellcheck.ignoredOccurrences.saveError';
      notify(messageOf(error) || failure, { type: 'warning' });
    } finally {
      setIgnoring(false);
    }
  };
  const openSettings = () => {
    openCard.set(null);
    const path = spellcheckSettingsPath(novelId!, item.type === 'spelling' ? null : item.finding.ruleId);
    if (!isChatWindow) return navigate(path);
    // The setting of the rule is found by its name in the address.
    navigate({ search: parsePath(path).search }, { replace: true });
    announce('tamberlyn:open-check-settings-dialog');
  };

  const actions: WritingCheckPopoverAction[] = [];
  const typeAction = { testId: 'writing-check-type-action' };
  if (item.type === 'spelling')
    actions.push({
      ...typeAction,
      label: text('addToVocabulary_action_command'),
      onClick: learn,
      disabled: !novelId,
    });
  else if (surface !== 'notes')
    actions.push({
      ...typeAction,
      label: text('ignore_action_command'),
      onClick: () => ignore(item),
      disabled: isIgnoring,
    });
  const hasSetting = item.type !== 'spelling' && hasSpellcheckSettingsAnchor(item.finding.ruleId);
  if (surface === 'default' || hasSetting)
    actions.push({
      testId: 'writing-check-settings',
      label: text('settings'),
      onClick: openSettings,
      disabled: !novelId,
    });
  return actions;
}

/**
 * Stores an ignored finding of a scene or its summary. In other texts it is ignored only while they are on the page.
 */
async function keepIgnored({ novelId, surface, targetRef }: CheckContext, finding: DecoratedGrammarFinding) {
  if (!novelId || targetRef?.type !== 'scene' || (surface !== 'default' && surface !== 'summary')) return;
  const { ruleId, text: matchedText, prefix, suffix } = finding;
  const target = { novelId, sceneId: targetRef.targetId, surface };
  await bridge.ignoredGrammarOccurrences.create({ ...target, ruleId, matchedText, prefix, suffix });
}
