import { collectErrorProperty, collectErrorTexts, onOneLine, stripAnsiColors } from './texts';

const LOAD_FAILURES = [
  'model loading was stopped',
  'insufficient system resources',
  'requires approximately',
  'would likely overload your system',
];

const FRAME = /[┌┐└┘─│]/g;

/** The message in an error of LM Studio's client, which draws a frame around it and adds a stack trace. */
export function cleanLmStudioRawError(text: string): string | null {
  const [message = ''] = stripAnsiColors(text).split(/(?:<\/>\s*)?stack trace/i);
  const lines = message.replace(FRAME, ' ').split('\n');
  return onOneLine(lines.filter((line) => !/^\s*at\s/i.test(line)).join(' ')) || null;
}

/** LM Studio's own reason why a model was not loaded. */
export function extractLmStudioLoadFailure(error: unknown): string | null {
  const clean = (texts: string[]) => texts.flatMap((text) => cleanLmStudioRawError(text) ?? []);
  const [raw] = clean(collectErrorProperty(error, 'lmstudioRawError'));
  const isFailure = (text: string) => LOAD_FAILURES.some((phrase) => text.toLowerCase().includes(phrase));
  return raw ?? clean(collectErrorTexts(error)).find(isFailure) ?? null;
}
