/**
 * What a template can hold. Templates come from strangers too, so nothing of the program is within their reach but
 * what is offered to them: the own members of plain records, and what a `TemplateObject` names.
 */
export type TemplateValue = ReadyValue | Promise<ReadyValue>;

export type ReadyValue =
  undefined | null | boolean | number | string | readonly TemplateValue[] | TemplateRecord | TemplateObject;

export interface TemplateRecord {
  readonly [member: string]: TemplateValue;
}

interface Offer {
  /** Each is worked out when a template reads it. */
  members?: Record<string, () => TemplateValue>;
  /** How the whole reads in a text. */
  text?: () => string | Promise<string>;
  /** Makes it a function. */
  call?: (...args: ReadyValue[]) => TemplateValue;
  /** A template may leave out the parentheses of a call without arguments. */
  autoInvoke?: boolean;
}

/** Something with members that are read when a template asks for them, with a text form of its own, or to be called. */
export class TemplateObject {
  private readonly members: Map<string, () => TemplateValue>;

  constructor(private readonly offer: Offer) {
    this.members = new Map(Object.entries(offer.members ?? {}));
  }

  get isCallable(): boolean {
    return this.offer.call !== undefined;
  }

  get isAutoInvoked(): boolean {
    return this.isCallable && this.offer.autoInvoke === true;
  }

  has(member: string): boolean {
    return this.members.has(member);
  }

  read(member: string): TemplateValue {
    return this.members.get(member)?.();
  }

  call(args: ReadyValue[]): TemplateValue {
    return this.offer.call?.(...args);
  }

  text(): string | Promise<string> {
    return this.offer.text?.() ?? '';
  }
}

/** The own member of a plain record, an offered one of an object, and nothing else. */
export function memberOf(value: TemplateValue, name: string): TemplateValue {
  if (value instanceof TemplateObject) return value.read(name);
  return isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
}

/** How a value reads in a text. A plain record has no words of its own. */
export function textOf(value: TemplateValue): string | Promise<string> {
  if (value instanceof Promise) return value.then(textOf);
  if (value instanceof TemplateObject) return value.text();
  if (Array.isArray(value)) return joinTexts(value, ',');
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';
}

/** At once, unless one of them has to be waited for. */
export function joinTexts(values: readonly TemplateValue[], separator: string): string | Promise<string> {
  const texts = values.map(textOf);
  return texts.some((text) => text instanceof Promise)
    ? Promise.all(texts).then((ready) => ready.join(separator))
    : texts.join(separator);
}

export function isRecord(value: TemplateValue): value is TemplateRecord {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
