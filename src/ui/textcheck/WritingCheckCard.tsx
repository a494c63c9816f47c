import { useQueryClient } from '@tanstack/react-query';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { useNavigate } from 'react-router';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import type { DecoratedGrammarFinding } from '../editor/grammar-marks';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { useNovelPreferences } from '../kit/novel-preferences';
import { changeAll, findAlike } from './change-all';
import { type GrammarItem, itemAt, suggestionsInPlace } from './items';
import { changeText } from './mending';
import { type OpenFinding, openCard } from './open-card';
import { hasSpellcheckSettingsAnchor, spellcheckSettingsPath } from './spellcheck-settings';
import type { CheckedThing } from './text-checker';
import { learnWord } from './vocabulary';
import { WritingCheckPopover, type WritingCheckPopoverAction } from './WritingCheckPopover';
import { checkerAround, isOnlyFinding, rectOf, stepOn, walkFromHere } from './walk';

/** The card of the finding that the writer has chosen, in whichever text of the page. */
export function WritingCheckCard() {
  const open = useSyncExternalStore(openCard.subscribe, () => openCard.finding);
  useWaysToCard();
  return open && <Card open={open} />;
}

const marks = '.spellcheck-misspelled, .grammar-check-finding';

/** A click on marked words, or the key that leads from finding to finding. */
function useWaysToCard() {
  useEffect(() => {
    const onClick = ({ target }: MouseEvent) => {
      const mark = target instanceof Element ? target.closest(marks) : null;
      const checker = mark && checkerAround(mark);
      // The writer has selected something.
      if (!checker || getSelection()?.isCollapsed === false) return;
      const place = checker.editor.view.posAtDOM(mark, 0);
      const item = itemAt(checker.editor.state, place, place + 1);
      if (item) openCard.show({ checker, item, isChosen: false });
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'F7' || event.ctrlKey || event.metaKey || event.altKey) return;
      if (walkFromHere(event.shiftKey ? -1 : 1)) event.preventDefault();
    };
    // Some surfaces keep their clicks to themselves.
    window.addEventListener('click', onClick, true);
    window.addEventListener('keydown', onKeyDown, true);
    return () => {
      window.removeEventListener('click', onClick, true);
      window.removeEventListener('keydown', onKeyDown, true);
    };
  }, []);
}

function Card({ open }: { open: OpenFinding }) {
  const { checker, item } = open;
  const { editor, thing } = checker;
  const card = useRef<HTMLDivElement>(null);
  const { preferences } = useNovelPreferences(thing.novelId);
  const settings = preferences?.spellcheckSettings;
  const suggestions = suggestionsInPlace(item, editor.state.doc, settings);
  const actions = useActions(open);
  const contextualAction = useChangeAll(open, settings);
  const onSuggestionClick = (text: string) => changeText(editor, [{ ...item, text }]);
  useWaysOut(card, open, () => suggestions.length > 0 && onSuggestionClick(suggestions[0]!));
  return (
    <WritingCheckPopover
      card={card}
      finding={item}
      suggestions={suggestions}
      anchorRect={() => rectOf(editor.view, item)}
      onSuggestionClick={onSuggestionClick}
      onStep={(step) => stepOn(open, step)}
      isOnly={isOnlyFinding(open)}
      contextualAction={contextualAction}
      actions={actions}
    />
  );
}

/** Back to the text: by a press elsewhere, by Escape, or by mending with the one key. */
function useWaysOut(
  card: RefObject<HTMLDivElement | null>,
  { checker, isChosen }: OpenFinding,
  mendFirst: () => void,
) {
  const latest = useRef(mendFirst);
  latest.current = mendFirst;
  const { view } = checker.editor;
  useEffect(() => {
    const onPress = ({ target }: MouseEvent) => {
      const isInside = target instanceof Element && (card.current?.contains(target) || target.closest(marks));
      if (!isInside) openCard.close();
    };
    const onFocus = ({ target }: FocusEvent) => {
      if (![card.current, view.dom].some((element) => element?.contains(target as Node))) openCard.close();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const isInText = view.dom.contains(document.activeElement);
      if (event.key === 'Escape') openCard.close();
      else if (event.key === 'Tab' && isInText) card.current?.querySelector('button')?.focus();
      else if (event.key === 'Enter' && isInText && isChosen) latest.current();
      else return;
      event.preventDefault();
      event.stopPropagation();
    };
    document.addEventListener('mousedown', onPress, true);
    document.addEventListener('focusin', onFocus);
    document.addEventListener('keydown', onKeyDown, true);
    return () => {
      document.removeEventListener('mousedown', onPress, true);
      document.removeEventListener('focusin', onFocus);
      document.removeEventListener('keydown', onKeyDown, true);
    };
  }, [card, view, isChosen]);
  useLayoutEffect(() => {
    const element = card.current;
    return () => {
      if (element?.contains(document.activeElement)) view.focus();
    };
  }, [card, view]);
}

function useChangeAll({ checker, item }: OpenFinding, settings: SpellcheckSettings | null | undefined) {
  const translate = useTranslate();
  const alike = item.type === 'spelling' ? undefined : findAlike(checker, item);
  if (!alike) return undefined;
  return {
    label: translate(`novels.manuscript.grammarCheckPopover.actions.${alike.label}`, alike.values),
    onClick: () => changeAll(checker, alike.places, settings),
    testId: 'writing-check-contextual-action',
  };
}

function useActions({ checker, item }: OpenFinding): WritingCheckPopoverAction[] {
  const translate = useTranslate();
  const navigate = useNavigate();
  const notify = useNotify();
  const client = useQueryClient();
  const [isIgnoring, setIgnoring] = useState(false);
  const { novelId, surface } = checker.thing;
  const text = (key: string, context?: string) =>
    translate(`editor.writingChecks.popover.actions.${key}`, { context });

  const learn = () => {
    openCard.close();
    learnWord(client, novelId!, item.text).catch((error) =>
      notify(messageOf(error) || 'novels.settings.spellcheck.saveError', { type: 'warning' }),
    );
  };
  const ignore = async ({ finding }: GrammarItem) => {
    setIgnoring(true);
    try {
      await keepIgnored(checker.thing, finding);
      checker.forget({ finding });
      openCard.close();
    } catch (error) {
      const failure = 'novels.settings.spellcheck.ignoredOccurrences.saveError';
      notify(messageOf(error) || failure, { type: 'warning' });
    } finally {
      setIgnoring(false);
    }
  };
  const openSettings = () => {
    openCard.close();
    navigate(spellcheckSettingsPath(novelId!, item.type === 'spelling' ? null : item.finding.ruleId));
  };

  const actions: WritingCheckPopoverAction[] = [];
  const typeAction = { testId: 'writing-check-type-action' };
  if (item.type === 'spelling')
    actions.push({
      ...typeAction,
      label: text('addToVocabulary', 'action_command'),
      onClick: learn,
      disabled: !novelId,
    });
  else if (surface !== 'notes')
    actions.push({
      ...typeAction,
      label: text('ignore', 'action_command'),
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

/** What is ignored in a scene or its summary stays so; in other texts for as long as they are on the page. */
async function keepIgnored({ novelId, surface, targetRef }: CheckedThing, finding: DecoratedGrammarFinding) {
  if (!novelId || targetRef?.type !== 'scene' || (surface !== 'default' && surface !== 'summary')) return;
  const { ruleId, text: matchedText, prefix, suffix } = finding;
  const place = { novelId, sceneId: targetRef.targetId, surface };
  await bridge.ignoredGrammarOccurrences.create({ ...place, ruleId, matchedText, prefix, suffix });
}
