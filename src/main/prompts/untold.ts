import { namesIn } from '#shared/prompts/names';
import type { Prompt, PromptNeed, PromptType } from '#shared/records/prompts';

const STORY = ['textBefore', 'scene', 'chapter', 'act', 'storySoFar'];

/** What a model cannot do without, for each kind of request, and the names that tell it. */
const needs: Partial<Record<PromptType, Partial<Record<PromptNeed, string[]>>>> = {
  scene_beat_completion: { beat: ['message'], story: STORY },
  scene_summarization: { scene: ['scene', 'sceneProseContext'] },
  text_enhancement: { passage: ['message', 'textEnhancement'] },
  dialogue_line: { speaker: ['dialogueLine'], story: STORY },
};

/** What the model would have to guess: neither the prompt nor a component in it names it. */
export function findUntold(prompt: Prompt, components: Iterable<Prompt | null>): PromptNeed[] {
  const messages = [prompt, ...components].flatMap((part) => part?.messages ?? []);
  const named = new Set(messages.flatMap(({ content }) => namesIn(content)));
  return Object.entries(needs[prompt.type] ?? {}).flatMap(([need, names]) =>
    names.some((name) => named.has(name)) ? [] : [need as PromptNeed],
  );
}
