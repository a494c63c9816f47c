import { useEffect } from 'react';
import type { SceneTextCheckResult } from '#shared/records/textcheck';
import { bridge } from '../kit/bridge';
import { distanceFromScreen } from '../novel/distance-from-screen';
import { type ScenePartProps, useSceneSurroundings } from '../novel/SceneSurroundings';
import { type TextChecker, textCheckers, useTextChecker } from './text-checker';

/** Checks the text of a scene. It begins with the stored findings, and checks again while the writer types. */
export function SceneChecks({ scene: { id }, editor }: ScenePartProps) {
  const { novelId } = useSceneSurroundings();
  const targetRef = { type: 'scene', targetId: id, slot: 'content' } as const;
  useTextChecker(editor, { novelId, surface: 'default', targetRef }, queueStoredFindings);
  return null;
}

const sceneIdOf = ({ context: { surface, targetRef } }: TextChecker) =>
  surface === 'default' ? targetRef?.targetId : undefined;

/**
 * Receives the findings of scenes that the program has checked again, after a save, a learnt word or a change of the
 * settings.
 */
export function SceneCheckUpdates() {
  useEffect(
    () =>
      bridge.textCheck.onUpdated((result: SceneTextCheckResult) => {
        for (const checker of textCheckers) {
          if (sceneIdOf(checker) === result.sceneId) void checker.showStored(result);
        }
      }),
    [],
  );
  return null;
}

/** The scenes whose stored findings have not been read yet. */
const waitingCheckers = new Set<TextChecker>();
let isReading = false;

function queueStoredFindings(checker: TextChecker) {
  waitingCheckers.add(checker);
  if (!isReading) requestIdleCallback(readStored);
}

/**
 * Reads the stored findings one scene at a time, the nearest first. A novel that was never checked keeps the program
 * busy for a while.
 */
async function readStored() {
  if (isReading) return;
  isReading = true;
  for (let next = nearest(); next; next = nearest()) {
    waitingCheckers.delete(next);
    try {
      const { data } = await bridge.textCheck.getScene(sceneIdOf(next)!);
      if (textCheckers.has(next)) await next.showStored(data);
    } catch (error) {
      console.warn('Failed to fetch scene spellcheck payload', error);
    }
  }
  isReading = false;
}

function nearest(): TextChecker | undefined {
  for (const checker of waitingCheckers) if (!textCheckers.has(checker)) waitingCheckers.delete(checker);
  const distances = [...waitingCheckers].map((checker) => distanceFromScreen(checker.editor.view.dom));
  return [...waitingCheckers][distances.indexOf(Math.min(...distances))];
}
