import { z } from 'zod';

/** The palette of labels and of the manuscript's sections, in the order in which pickers offer it. */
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
  return (LABEL_COLORS as readonly unknown[]).includes(value);
}

const fields = {
  label: z.string().min(1, 'Label is required'),
  color: z.string().nullish(),
  position: z.int(),
};

/** A page may choose the id: what is new stands there before the program has answered. */
export const LabelInput = z.object({
  ...fields,
  id: z.string().optional(),
  position: fields.position.default(0),
});
export type LabelInput = z.input<typeof LabelInput>;

export const LabelPatch = z.object(fields).partial();
export type LabelPatch = z.infer<typeof LabelPatch> & { __undoGroupId?: string | null };

export const Label = z.object({ ...LabelInput.shape, id: z.string() });
export type Label = z.infer<typeof Label>;
