/*
 * Derives the schemas for creating, changing and reading labels from one set of fields, whose
 * `color` takes any string, even one outside the palette.
 */
import { z } from 'zod';
import { chosenId, patchOf } from './common';

/** The colours of labels and manuscript sections, in the order of the pickers. */
export const LABEL_COLORS = [
  'purple',
  'orange',
  'blue',
  'green',
  'gray',
  'red',
  'yellow',
  'pink',
  'brown',
  'black',
] as const;
export type LabelColor = (typeof LABEL_COLORS)[number];
export const DEFAULT_LABEL_COLOR: LabelColor = 'blue';

export function isLabelColor(value: unknown): value is LabelColor {
  // The cast lets `includes` take a value that is not yet known to be a `LabelColor`.
  return (LABEL_COLORS as readonly unknown[]).includes(value);
}

const fields = {
  label: z.string().min(1, 'Label is required'),
  color: z.string().nullish(),
  position: z.int(),
};

export const LabelInput = z.object({ ...fields, ...chosenId, position: fields.position.default(0) });
export type LabelInput = z.input<typeof LabelInput>;

/**
 * Built from `fields` because the default in `LabelInput` would reset `position` to 0 in a patch
 * that omits it.
 */
export const LabelPatch = patchOf(fields);
export type LabelPatch = z.infer<typeof LabelPatch>;

/**
 * The later `id` overrides the optional one.
 */
export const Label = z.object({ ...LabelInput.shape, id: z.string() });
export type Label = z.infer<typeof Label>;
