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

/** Creates the ids for a sample novel. They are always the same, so that a second import finds the existing novel. */
export function sampleIds(bundleId: string, locale: string): SampleIds {
  const bundle = `sample__${bundleId.replaceAll('-', '_')}__${locale}`;
  return (kind, ...keys) => [bundle, kind, ...keys].join('__');
}
