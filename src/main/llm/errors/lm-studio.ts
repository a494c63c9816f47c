import { collectErrorProperty, collectErrorTexts, onOneLine, stripAnsiColors } from './texts';

const LOAD_FAILURES = [
  'model loading was stopped',
  'insufficient system resources',
  'requires approximately',
  'would likely overload your system',
];

const FRAME = /[┌┐└┘─│]/g;

/** LM Studio's client draws its errors in a frame, with the calls that led there. This is what the frame says. */
export function cleanLmStudioRawError(text: string): string | null {
  const [said = ''] = stripAnsiColors(text).split(/(?:<\/>\s*)?stack trace/i);
  const lines = said.replace(FRAME, ' ').split('\n');
  return onOneLine(lines.filter((line) => !/^\s*at\s/i.test(line)).join(' ')) || null;
}

/** Why LM Studio could not load a model, in its own words. */
export function extractLmStudioLoadFailure(error: unknown): string | null {
  const clean = (texts: string[]) => texts.flatMap((text) => cleanLmStudioRawError(text) ?? []);
  const [raw] = clean(collectErrorProperty(error, 'lmstudioRawError'));
  const isFailure = (text: string) => LOAD_FAILURES.some((phrase) => text.toLowerCase().includes(phrase));
  return raw ?? clean(collectErrorTexts(error)).find(isFailure) ?? null;
}
