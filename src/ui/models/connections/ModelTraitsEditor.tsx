import Close from '@mui/icons-material/Close';
import {
  Box,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  IconButton,
  Stack,
  Typography,
} from '@mui/material';
import { type ReactNode, useState } from 'react';
import { useLocaleState, useTranslate } from 'react-admin';
import { resolveModelTraits } from '#shared/models/traits';
import type { ModelTraits } from '#shared/records/models';
import { modelOptionKey } from '../model-options';
import {
  capabilityLabel,
  describeReasoningOptions,
  formatTimestamp,
  reasoningStateText,
} from './connection-labels';
import type { ProviderModelRow } from './model-rows';
import { TraitOverrides } from './TraitOverrides';
import { useTraitTexts } from './trait-texts';
import type { Connections } from './use-connections';
import { useTraitsDraft } from './use-traits-draft';

interface ModelTraitsEditorProps {
  connectionId: string;
  /** Undefined when the model was removed from the list while the editor was open. */
  row?: ProviderModelRow;
  all: Connections;
  onClose: () => void;
}

/** The detected traits of a model, and the writer's corrections. */
export function ModelTraitsEditor({ connectionId, row, all, onClose }: ModelTraitsEditorProps) {
  const translate = useTranslate();
  const text = useTraitTexts();
  const title = text('title', { model: row?.displayName ?? '' });
  return (
    <Dialog open onClose={onClose} maxWidth="sm" fullWidth aria-label={title}>
      <Box sx={{ display: 'flex', alignItems: 'center', pr: 2 }}>
        <DialogTitle sx={{ flex: 1, overflowWrap: 'anywhere' }}>{title}</DialogTitle>
        <IconButton
          aria-label={translate('ai.providers.dialog.closeAria', { context: 'action_command' })}
          onClick={onClose}
        >
          <Close />
        </IconButton>
      </Box>
      {row ? (
        <Traits connectionId={connectionId} row={row} all={all} onClose={onClose} />
      ) : (
        <DialogContent>{text('loading')}</DialogContent>
      )}
    </Dialog>
  );
}

function Traits({ connectionId, row, all, onClose }: ModelTraitsEditorProps & { row: ProviderModelRow }) {
  const translate = useTranslate();
  const text = useTraitTexts();
  const stored = all.overrideMap[modelOptionKey({ connectionId, modelId: row.modelId })];
  const draft = useTraitsDraft({ connectionId, modelId: row.modelId, stored });
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    if (await draft.save()) onClose();
    setSaving(false);
  };
  return (
    <>
      <DialogContent dividers>
        <Stack sx={{ gap: 3 }}>
          <ReasoningMetadata row={row} />
          <EffectiveTraits row={row} overrides={stored} />
          <Section heading={text('overrideHeading')}>
            <TraitOverrides traits={draft.traits} onChange={draft.change} />
          </Section>
        </Stack>
      </DialogContent>
      <DialogActions>
        <Button onClick={onClose}>{translate('ra.action.cancel')}</Button>
        <Button variant="contained" disabled={isSaving} onClick={save}>
          {translate('ra.action.save')}
        </Button>
      </DialogActions>
    </>
  );
}

function ReasoningMetadata({ row: { capabilities } }: { row: ProviderModelRow }) {
  const translate = useTranslate();
  const text = useTraitTexts();
  const reasoning = capabilities?.reasoning;
  const unknown = text('values.unknown');
  return (
    <Section heading={text('reasoningMetadataHeading')}>
      <Fact name="reasoningState" value={reasoningStateText(translate, reasoning)} />
      <Fact name="reasoningAllowedOptions" value={describeReasoningOptions(reasoning) || unknown} />
      <Fact
        name="reasoningDefaultOption"
        value={(typeof reasoning === 'object' && reasoning.defaultOption) || unknown}
      />
    </Section>
  );
}

/** The traits that apply now. Unsaved changes are not included. */
function EffectiveTraits({ row, overrides }: { row: ProviderModelRow; overrides?: ModelTraits }) {
  const translate = useTranslate();
  const text = useTraitTexts();
  const [locale] = useLocaleState();
  const { modelId, displayName, capabilities, traits, traitsDetectedAt, isMissing } = row;
  const timestamp = formatTimestamp(locale, traitsDetectedAt);
  const { family, reasoningWrapper, reasoningTag, ...supports } = resolveModelTraits({
    candidates: [modelId, displayName],
    capabilities,
    runtimeTraits: traits,
    userOverrides: overrides,
  });
  const unknown = text('values.unknown');
  return (
    <Section
      heading={text('detectedHeading')}
      caption={
        isMissing
          ? text('detectedMissing')
          : timestamp
            ? text('detectedAt', { timestamp })
            : text('detectedNone')
      }
    >
      <Fact name="family" value={family || unknown} />
      <Fact
        name="reasoningWrapper"
        value={reasoningWrapper ? text(`values.wrapper.${reasoningWrapper}`) : unknown}
      />
      <Fact
        name="reasoningTag"
        value={reasoningTag ? `${reasoningTag.start} … ${reasoningTag.end}` : text('values.none')}
      />
      <Fact name="reasoningEffort" value={capabilityLabel(translate, supports.supportsReasoningEffort)} />
      <Fact name="tools" value={capabilityLabel(translate, supports.supportsTools)} />
      <Fact name="vision" value={capabilityLabel(translate, supports.supportsVision)} />
    </Section>
  );
}

interface SectionProps {
  heading: string;
  caption?: string;
  children: ReactNode;
}

const Section = ({ heading, caption, children }: SectionProps) => (
  <section>
    <Typography variant="subtitle2" component="h3">
      {heading}
    </Typography>
    {caption && (
      <Typography variant="caption" color="text.secondary">
        {caption}
      </Typography>
    )}
    <Stack sx={{ gap: 0.5, mt: 1 }}>{children}</Stack>
  </section>
);

function Fact({ name, value }: { name: string; value: string }) {
  const text = useTraitTexts();
  return (
    <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 2 }}>
      <Typography variant="body2" color="text.secondary">
        {text(`fields.${name}`)}
      </Typography>
      <Typography variant="body2" sx={{ textAlign: 'right' }}>
        {value}
      </Typography>
    </Box>
  );
}
