import { enMessages, texts } from '.';

type Words = Record<string, string>;

/** The messages that recommend a button of the pages. They have their own text in every language, including English. */
const advice = (enMessages.app.ai as { advice: Words }).advice;

/** The program reports failures in English. These are the sentences that a writer may see. */
const sentences = Object.entries(enMessages.app.failures as Words).map(([name, sentence]) => ({
  name,
  key: name in advice ? `ai.advice.${name}` : `failures.${name}`,
  pattern: patternOf(sentence),
}));

/** Matches a sentence with any names in its placeholders, and with more text after it. */
function patternOf(sentence: string): RegExp {
  const escaped = sentence.replace(/[.*+?^$()|[\]\\]/g, '\\$&');
  return new RegExp(`^${escaped.replace(/{{(\w+)}}/g, '(?<$1>.+?)')}(?:\\s+(?<rest>.+))?$`, 's');
}

/**
 * Translates a failure into the writer's language. Text that the program did not write, such as the answer of a
 * service, stays as it is.
 */
export function translateFailure(failure: string, language = texts): string {
  const isEnglish = language.getLocale() === 'en';
  for (const { name, key, pattern } of sentences) {
    const match = isEnglish && !(name in advice) ? null : pattern.exec(failure);
    if (!match) continue;
    const { rest, ...names } = match.groups ?? {};
    const sentence = language.translate(key, names);
    return rest ? `${sentence} ${translateFailure(rest, language)}` : sentence;
  }
  return failure;
}

/** Whether the writer can solve the problem in the settings of the connections. */
export const isAboutConnections = (failure: string): boolean =>
  sentences.some(({ name, pattern }) => name in advice && pattern.test(failure));
