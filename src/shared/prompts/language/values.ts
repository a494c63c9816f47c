/**
 * The values of templates. Since templates may come from strangers, they can only read the own members of plain records
 * and the members that a `TemplateObject` offers, never the program's objects.
 */
export type TemplateValue = ReadyValue | Promise<ReadyValue>;

export type ReadyValue =
  undefined | null | boolean | number | string | readonly TemplateValue[] | TemplateRecord | TemplateObject;

export interface TemplateRecord {
  readonly [member: string]: TemplateValue;
}

interface ObjectDefinition {
  /** The members, each computed when a template reads it. */
  members?: Record<string, () => TemplateValue>;
  /** The text when a template writes the object. */
  text?: () => string | Promise<string>;
  /** The function when a template calls the object. */
  call?: (...args: ReadyValue[]) => TemplateValue;
  /** Allows a template to leave out the parentheses of a call without arguments. */
  autoInvoke?: boolean;
}

/** An object for templates, with members, a text form or a call. */
export class TemplateObject {
  private readonly members: Map<string, () => TemplateValue>;

  constructor(private readonly definition: ObjectDefinition) {
    this.members = new Map(Object.entries(definition.members ?? {}));
  }

  get isCallable(): boolean {
    return this.definition.call !== undefined;
  }

  get isAutoInvoked(): boolean {
    return this.isCallable && this.definition.autoInvoke === true;
  }

  has(member: string): boolean {
    return this.members.has(member);
  }

  read(member: string): TemplateValue {
    return this.members.get(member)?.();
  }

  call(args: ReadyValue[]): TemplateValue {
    return this.definition.call?.(...args);
  }

  text(): string | Promise<string> {
    return this.definition.text?.() ?? '';
  }
}

/** Reads a member of a plain record or a `TemplateObject`; undefined for everything else. */
export function memberOf(value: TemplateValue, name: string): TemplateValue {
  if (value instanceof TemplateObject) return value.read(name);
  return isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
}

/** The text of a value. A plain record has none. */
export function textOf(value: TemplateValue): string | Promise<string> {
  if (value instanceof Promise) return value.then(textOf);
  if (value instanceof TemplateObject) return value.text();
  if (Array.isArray(value)) return joinTexts(value, ',');
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';
}

/** Joins the texts of values. The result is a promise only if one of the texts is. */
export function joinTexts(values: readonly TemplateValue[], separator: string): string | Promise<string> {
  const texts = values.map(textOf);
  return texts.some((text) => text instanceof Promise)
    ? Promise.all(texts).then((ready) => ready.join(separator))
    : texts.join(separator);
}

function isRecord(value: TemplateValue): value is TemplateRecord {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
