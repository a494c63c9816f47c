type EntityKind =
  | 'novel'
  | 'label'
  | 'lore_group'
  | 'lore_field'
  | 'lore_field_option'
  | 'lore_field_value'
  | 'lore'
  | 'act'
  | 'chapter'
  | 'scene'
  | 'note'
  | 'beat';

export type SampleIds = (kind: EntityKind, ...keys: string[]) => string;

/** A record of a bundle has the same id in every database, so that the novel is found and never copied twice. */
export function sampleIds(bundleId: string, locale: string): SampleIds {
  const bundle = `sample__${bundleId.replaceAll('-', '_')}__${locale}`;
  return (kind, ...keys) => [bundle, kind, ...keys].join('__');
}
