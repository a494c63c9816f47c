import { Box, MenuItem, Stack, TextField } from '@mui/material';
import type { ModelTraits, ReasoningWrapper } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';

interface TraitOverridesProps {
  /** The writer's corrections only, without detected traits. */
  traits: ModelTraits;
  onChange: (traits: ModelTraits) => void;
}

const supports = [
  { trait: 'supportsReasoningEffort', name: 'reasoningEffort' },
  { trait: 'supportsTools', name: 'tools' },
  { trait: 'supportsVision', name: 'vision' },
] as const;

const wrappers: ReasoningWrapper[] = ['harmony', 'think-tag', 'none'];

/** The fields for correcting the traits of a model. Where nothing is chosen, the detected trait applies. */
export function TraitOverrides({ traits, onChange }: TraitOverridesProps) {
  const text = useTexts('ai.providers.dialog.modelTraits');
  const { reasoningWrapper, reasoningTag } = traits;
  const tag = { start: '', end: '', ...reasoningTag };
  return (
    <Stack sx={{ gap: 2, mt: 1 }}>
      <Choice
        label={text('fields.reasoningWrapper')}
        value={reasoningWrapper ?? ''}
        onChange={(chosen) =>
          onChange({ ...traits, reasoningWrapper: wrappers.find((name) => name === chosen) })
        }
        options={wrappers.map((value) => ({ value, label: text(`values.wrapper.${value}`) }))}
      />
      {reasoningWrapper === 'think-tag' && (
        <Box sx={{ display: 'flex', gap: 2 }}>
          {(['start', 'end'] as const).map((part) => (
            <TextField
              key={part}
              size="small"
              fullWidth
              label={text(part === 'start' ? 'fields.reasoningTagStart' : 'fields.reasoningTagEnd')}
              value={tag[part]}
              onChange={({ target }) =>
                onChange({ ...traits, reasoningTag: { ...tag, [part]: target.value } })
              }
            />
          ))}
        </Box>
      )}
      {supports.map(({ trait, name }) => (
        <Choice
          key={trait}
          label={text(`fields.${name}`)}
          value={traits[trait] === undefined ? '' : String(traits[trait])}
          onChange={(chosen) => onChange({ ...traits, [trait]: chosen ? chosen === 'true' : undefined })}
          options={[
            { value: 'true', label: text('values.enabled') },
            { value: 'false', label: text('values.disabled') },
          ]}
        />
      ))}
    </Stack>
  );
}

interface ChoiceProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  options: { value: string; label: string }[];
}

function Choice({ label, value, onChange, options }: ChoiceProps) {
  const text = useTexts('ai.providers.dialog.modelTraits');
  const inherit = text('values.inherit_action_behavior');
  return (
    <TextField
      select
      size="small"
      fullWidth
      label={label}
      value={value}
      onChange={({ target }) => onChange(target.value)}
      slotProps={{ select: { displayEmpty: true } }}
    >
      {[{ value: '', label: inherit }, ...options].map((option) => (
        <MenuItem key={option.value} value={option.value}>
          {option.label}
        </MenuItem>
      ))}
    </TextField>
  );
}
