/*
 * Renders prompt texts one after another, so the result has the same length and order as the
 * input. Components are looked up in the database while a template renders.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { extractIncludeReferences } from '#shared/prompts/includes';
import { RenderLimits, Template, type TemplateContext } from '#shared/prompts/language/index';
import { componentTemplate, findComponent } from '../prompts/components';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';

const log = logger.child('CHAT_SERVICE');

/**
 * Renders the texts that include components. All others are sent unchanged: most chat prompts are plain text, in which
 * braces have no meaning.
 */
export async function renderPromptTexts(
  db: Database,
  texts: string[],
  scope: TemplateContext,
): Promise<string[]> {
  // Collects names across all texts, so a component missing in several of them is logged once, in
  // a single warning at the end.
  const missing = new Set<string>();
  const promptResolver = (name: string) => {
    const component = findComponent(db, name);
    if (!component) missing.add(name);
    return componentTemplate(component);
  };
  // Created once per call, outside the loop: all texts share the same limits object.
  const limits = new RenderLimits();
  const options = { strict: false, nullSafeMemberAccess: true, promptResolver, nextTurn, limits };
  const rendered: string[] = [];
  for (const text of texts) {
    // Rendered texts are trimmed, while the others keep even their outer whitespace.
    const isTemplate = extractIncludeReferences(text).length > 0;
    rendered.push(isTemplate ? (await new Template(text).renderAsync(scope, options)).trim() : text);
  }
  if (missing.size > 0) log.warn('Missing prompt components while rendering chat prompts.', [...missing]);
  return rendered;
}
