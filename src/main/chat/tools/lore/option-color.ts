/*
 * Accepts a string, null or nothing as a color, while the schema offered to the model names only
 * LABEL_COLORS and null.
 */
import { z } from 'zod';
import { LABEL_COLORS } from '#shared/records/labels';

export const offeredColor = { anyOf: [{ type: 'string', enum: [...LABEL_COLORS] }, { type: 'null' }] };
export const color = z.string().nullish().meta({ offered: offeredColor });
