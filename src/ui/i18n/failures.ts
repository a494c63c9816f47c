import { enMessages, texts } from '.';

/** What the program says when something fails is English. Here stands what a writer may meet of it. */
const sentences = Object.entries(enMessages.app.failures as Record<string, string>).map(
  ([name, sentence]) => ({ key: `failures.${name}`, form: formOf(sentence) }),
);

/** The sentence with its names, and whatever is said after it. */
function formOf(sentence: string): RegExp {
  const words = sentence.replace(/[.*+?^$()|[\]\\]/g, '\\$&');
  return new RegExp(`^${words.replace(/{{(\w+)}}/g, '(?<$1>.+?)')}(?:\\s+(?<rest>.+))?$`, 's');
}

/** A failure in the writer's language, as far as the program's own words go: what a service says stays as it said it. */
export function inWritersLanguage(failure: string, spoken = texts): string {
  if (spoken.getLocale() === 'en') return failure;
  for (const { key, form } of sentences) {
    const said = form.exec(failure);
    if (!said) continue;
    const { rest, ...names } = said.groups ?? {};
    const sentence = spoken.translate(key, names);
    return rest ? `${sentence} ${inWritersLanguage(rest, spoken)}` : sentence;
  }
  return failure;
}
