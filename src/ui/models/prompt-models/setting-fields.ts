import type { ModelSettings } from '#shared/records/prompts';

type NumberSetting = Exclude<keyof ModelSettings, 'streaming' | 'custom'>;

/** A numeric setting of a model. Its label is translated by its key. */
export interface SamplingParameterField {
  key: NumberSetting;
  min?: number;
  max?: number;
  /** By default 0.1. */
  step?: number;
  isInteger?: boolean;
}

export const generationSettingFields: SamplingParameterField[] = [
  { key: 'temperature', min: 0, max: 2 },
  { key: 'topP', min: 0, max: 1, step: 0.05 },
  { key: 'maxTokens', min: 1, step: 1, isInteger: true },
  { key: 'frequencyPenalty', min: -2, max: 2 },
  { key: 'presencePenalty', min: -2, max: 2 },
];

/** Settings that are only shown under "advanced". */
export const samplingParameterFields: SamplingParameterField[] = [
  { key: 'minP', min: 0, max: 1, step: 0.05 },
  { key: 'topK', min: 0, step: 1, isInteger: true },
  { key: 'topA', min: 0, max: 1, step: 0.05 },
  { key: 'repetitionPenalty', min: 0, step: 0.05 },
];

/** Parses the entered number and moves it into range. Null for an empty text, undefined for an invalid one. */
export function parseSetting(field: SamplingParameterField, text: string): number | null | undefined {
  const trimmed = text.trim();
  if (!trimmed) return null;
  const number = Number(trimmed);
  if (!Number.isFinite(number)) return undefined;
  const { min = -Infinity, max = Infinity, isInteger } = field;
  const clamped = Math.min(Math.max(number, min), max);
  return isInteger ? Math.round(clamped) : clamped;
}
