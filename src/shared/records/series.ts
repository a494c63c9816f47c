/*
 * Checks series: a title is required at creation, a patch may omit it but not empty it, and
 * records add the stored fields.
 */
import { z } from 'zod';
import { stored } from './common';

const title = z.string().min(1, 'Title is required');

export const SeriesInput = z.object({ title, description: z.string().optional() });
export type SeriesInput = z.input<typeof SeriesInput>;

export const SeriesPatch = SeriesInput.partial();
export type SeriesPatch = z.input<typeof SeriesPatch>;

export const Series = z.object({ ...SeriesInput.shape, ...stored });
export type Series = z.infer<typeof Series>;
