import { enMessages, texts } from '.';

type Words = Record<string, string>;

/** Where a button of the pages helps, they say it in their own words, in every language. */
const advice = (enMessages.app.ai as { advice: Words }).advice;

/** What the program says when something fails is English. Here stands what a writer may meet of it. */
const sentences = Object.entries(enMessages.app.failures as Words).map(([name, sentence]) => ({
  name,
  key: name in advice ? `ai.advice.${name}` : `failures.${name}`,
  form: formOf(sentence),
}));

/** The sentence with its names, and whatever is said after it. */
function formOf(sentence: string): RegExp {
  const words = sentence.replace(/[.*+?^$()|[\]\\]/g, '\\$&');
  return new RegExp(`^${words.replace(/{{(\w+)}}/g, '(?<$1>.+?)')}(?:\\s+(?<rest>.+))?$`, 's');
}

/** A failure in the writer's language, as far as the program's own words go: what a service says stays as it said it. */
export function inWritersLanguage(failure: string, spoken = texts): string {
  const isEnglish = spoken.getLocale() === 'en';
  for (const { name, key, form } of sentences) {
    const said = isEnglish && !(name in advice) ? null : form.exec(failure);
    if (!said) continue;
    const { rest, ...names } = said.groups ?? {};
    const sentence = spoken.translate(key, names);
    return rest ? `${sentence} ${inWritersLanguage(rest, spoken)}` : sentence;
  }
  return failure;
}

/** Whether the writer can mend it where the connections are managed. */
export const isAboutConnections = (failure: string): boolean =>
  sentences.some(({ name, form }) => name in advice && form.test(failure));
