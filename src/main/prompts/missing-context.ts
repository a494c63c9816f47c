import { namesIn } from '#shared/prompts/names';
import type { Prompt, PromptNeed, PromptType } from '#shared/records/prompts';

const STORY = ['textBefore', 'scene', 'chapter', 'act', 'storySoFar'];

/** The context that each kind of request needs, with the template names that provide it. */
const REQUIRED_CONTEXT: Partial<Record<PromptType, Partial<Record<PromptNeed, string[]>>>> = {
  scene_beat_completion: { beat: ['message'], story: STORY },
  scene_summarization: { scene: ['scene', 'sceneProseContext'] },
  text_enhancement: { passage: ['message', 'textEnhancement'] },
  dialogue_line: { speaker: ['dialogueLine'], story: STORY },
};

/** The context that neither the prompt nor its components mention. The model would have to guess it. */
export function findMissingContext(prompt: Prompt, components: Iterable<Prompt | null>): PromptNeed[] {
  const messages = [prompt, ...components].flatMap((part) => part?.messages ?? []);
  const named = new Set(messages.flatMap(({ content }) => namesIn(content)));
  return Object.entries(REQUIRED_CONTEXT[prompt.type] ?? {}).flatMap(([need, names]) =>
    names.some((name) => named.has(name)) ? [] : [need as PromptNeed],
  );
}
