import { z } from 'zod';
import { logger } from '../storage/logging';

/** The longest title, in characters. */
const LIMIT = 80;

const log = logger.child('CHAT_SERVICE');

/** The likelier ones come first. */
const readers = [
  { read: readJson },
  { read: readJsonLike, told: 'Auto title extracted from JSON-like text.' },
  { read: readLabelled, told: 'Auto title extracted from labeled text.' },
  { read: readQuoted, told: 'Auto title extracted from quoted text.' },
];

/** What a model is asked to answer with. */
export const AUTO_TITLE_SCHEMA = z.looseObject({ title: z.string().min(1).max(LIMIT) });

/** Finds the title in whatever a model has answered: as asked, or near enough. */
export function parseAutoTitle(answer: string): string | null {
  const text = answer
    .replace(/```[a-z]*\n?/gi, '')
    .replaceAll('```', '')
    .trim();
  for (const { read, told } of text ? readers : []) {
    const title = read(text);
    if (title && told) log.info(told, { title });
    if (title) return title;
  }
  return null;
}

export function sanitizeAutoTitle(text: string): string | null {
  const trimmed = text.trim();
  const isQuoted = trimmed.length > 1 && /^(["']).*\1$/s.test(trimmed);
  const title = (isQuoted ? trimmed.slice(1, -1) : trimmed)
    .trim()
    .replace(/[.?!,:;]+$/, '')
    .trim()
    .replace(/\s+/g, ' ');
  return title.slice(0, LIMIT).trim() || null;
}

function readJson(text: string): string | null {
  for (const candidate of [text, extractJsonPayload(text)]) {
    const title = candidate && parseTitle(candidate);
    if (title) return title;
  }
  return null;
}

export function extractJsonPayload(text: string): string | null {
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

/** Broken off, or too long. */
function readJsonLike(text: string): string | null {
  const value = [...text.matchAll(/"title"\s*:\s*"([^"]{1,120})"/gi)].at(-1)?.[1];
  return value ? sanitizeAutoTitle(value) : null;
}

function readLabelled(text: string): string | null {
  const value = /^[^\S\n]*title[^\S\n]*[:\-–](.+)$/im.exec(text)?.[1];
  return value ? sanitizeAutoTitle(value) : null;
}

const QUOTED = [/"([^"]{1,120})"/g, /'([^']{1,120})'/g, /“([^”]{1,120})”/g, /‘([^’]{1,120})’/g];

/** So many characters before a phrase tell what it is. */
const LEAD = 80;
const PROPOSES = /title|choose|call it|maybe|perhaps|option/i;
const REPEATS = /user says|user message|assistant responded|assistant response/i;

/** A model that thinks aloud names several phrases. The one that it proposes last is meant. */
function readQuoted(text: string): string | null {
  const phrases = QUOTED.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(({ 1: phrase, index }) => {
    const title = sanitizeAutoTitle(phrase!);
    return title
      ? [{ title, score: scoreOf(title, text.slice(Math.max(0, index - LEAD), index), index) }]
      : [];
  });
  return phrases.sort((a, b) => b.score - a.score)[0]?.title ?? null;
}

function scoreOf(title: string, lead: string, place: number): number {
  const words = title.split(/\s+/).length;
  const isTitleLong = words >= 3 && words <= 7;
  return (isTitleLong ? 4 : 0) + (PROPOSES.test(lead) ? 6 : 0) - (REPEATS.test(lead) ? 8 : 0) + place / 1e6;
}
