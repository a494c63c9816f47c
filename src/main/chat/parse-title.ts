import { z } from 'zod';
import { logger } from '../storage/logging';

const MAX_TITLE_LENGTH = 80;

const log = logger.child('CHAT_SERVICE');

/** The formats in which models answer, the most reliable first. */
const parsers = [
  { read: readJson },
  { read: readJsonLike, message: 'Auto title extracted from JSON-like text.' },
  { read: readLabelled, message: 'Auto title extracted from labeled text.' },
  { read: readQuoted, message: 'Auto title extracted from quoted text.' },
];

/** The format that the model is asked for. */
export const AUTO_TITLE_SCHEMA = z.looseObject({ title: z.string().min(1).max(MAX_TITLE_LENGTH) });

/** Finds the title in an answer, even if the model did not keep to the format. */
export function parseAutoTitle(answer: string): string | null {
  const text = answer
    .replace(/```[a-z]*\n?/gi, '')
    .replaceAll('```', '')
    .trim();
  for (const { read, message } of parsers) {
    const title = read(text);
    if (title && message) log.info(message, { title });
    if (title) return title;
  }
  return null;
}

function sanitizeAutoTitle(text: string): string | null {
  const trimmed = text.trim();
  const isQuoted = trimmed.length > 1 && /^(["']).*\1$/s.test(trimmed);
  const title = (isQuoted ? trimmed.slice(1, -1) : trimmed)
    .trim()
    .replace(/[.?!,:;]+$/, '')
    .trim()
    .replace(/\s+/g, ' ');
  return [...title].slice(0, MAX_TITLE_LENGTH).join('').trim() || null;
}

function readJson(text: string): string | null {
  for (const candidate of [text, extractJsonPayload(text)]) {
    const title = candidate && parseTitle(candidate);
    if (title) return title;
  }
  return null;
}

function extractJsonPayload(text: string): string | null {
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')];
  return start >= 0 && end > start ? text.slice(start, end + 1) : null;
}

function parseTitle(json: string): string | null {
  try {
    return sanitizeAutoTitle(AUTO_TITLE_SCHEMA.parse(JSON.parse(json)).title);
  } catch {
    return null;
  }
}

/** Reads the title from JSON that is incomplete or invalid. */
function readJsonLike(text: string): string | null {
  const value = [...text.matchAll(/"title"\s*:\s*"([^"]{1,120})"/gi)].at(-1)?.[1];
  return value ? sanitizeAutoTitle(value) : null;
}

function readLabelled(text: string): string | null {
  const value = /^[^\S\n]*title[^\S\n]*[:\-–](.+)$/im.exec(text)?.[1];
  return value ? sanitizeAutoTitle(value) : null;
}

/** An apostrophe between two letters, as in "Anna's River", neither begins nor ends a phrase. */
const inSingleQuotes = (open: string, close: string) =>
  new RegExp(
    `(?<!\\p{L})${open}((?:[^${close}]|(?<=\\p{L})${close}(?=\\p{L})){1,120})${close}(?!\\p{L})`,
    'gu',
  );
const QUOTED = [/"([^"]{1,120})"/g, inSingleQuotes("'", "'"), /“([^”]{1,120})”/g, inSingleQuotes('‘', '’')];

/** The length of the text before a phrase that is searched for hints. */
const LEAD_LENGTH = 80;
const PROPOSAL = /title|choose|call it|maybe|perhaps|option/i;
const QUOTATION = /user says|user message|assistant responded|assistant response/i;

/** A model that thinks aloud quotes several phrases. The best candidate is the last one that it proposes as a title. */
function readQuoted(text: string): string | null {
  const phrases = QUOTED.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(({ 1: phrase, index }) => {
    const title = sanitizeAutoTitle(phrase!);
    // The key of a JSON answer without a usable title is no title.
    return title && title.toLowerCase() !== 'title'
      ? [{ title, score: scoreOf(title, text.slice(Math.max(0, index - LEAD_LENGTH), index), index) }]
      : [];
  });
  return phrases.sort((a, b) => b.score - a.score)[0]?.title ?? null;
}

/** A proposal weighs more than the usual length, a quotation more than a proposal. The position only decides a draw. */
function scoreOf(title: string, textBefore: string, position: number): number {
  const wordCount = title.split(/\s+/).length;
  const hasUsualLength = wordCount >= 3 && wordCount <= 7;
  return (
    (hasUsualLength ? 4 : 0) +
    (PROPOSAL.test(textBefore) ? 6 : 0) -
    (QUOTATION.test(textBefore) ? 8 : 0) +
    position / 1e6
  );
}
