import { Box, Button, Dialog, DialogActions, DialogContent, Stack, Typography } from '@mui/material';
import { type ReactNode, useState } from 'react';
import { useLocale } from 'react-admin';
import { resolveModelTraits } from '#shared/models/traits';
import type { ModelTraits } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { DialogHeading } from '../DialogHeading';
import { modelOptionKey } from '../model-options';
import {
  capabilityLabel,
  describeReasoningOptions,
  formatTimestamp,
  reasoningStateText,
} from './connection-labels';
import type { ProviderModelRow } from './model-rows';
import { TraitOverrides } from './TraitOverrides';
import type { Connections } from './use-connections';
import { useTraitsDraft } from './use-traits-draft';

interface ModelTraitsEditorProps {
  connectionId: string;
  row: ProviderModelRow;
  providers: Connections;
  onClose: () => void;
}

/** The detected traits of a model, and the writer's corrections. */
export function ModelTraitsEditor({ connectionId, row, providers, onClose }: ModelTraitsEditorProps) {
  const translate = useTexts();
  const text = useTexts('ai.providers.dialog.modelTraits');
  const { modelId } = row;
  const stored = providers.overrideMap[modelOptionKey({ connectionId, modelId })];
  const draft = useTraitsDraft({ connectionId, modelId, stored });
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    if (await draft.save()) onClose();
    setSaving(false);
  };
  const title = text('title', { model: row.displayName });
  return (
    <Dialog open onClose={onClose} maxWidth="sm" fullWidth aria-label={title}>
      <DialogHeading title={title} onClose={onClose} />
      <DialogContent>
        <Stack sx={{ gap: 3 }}>
          <ReasoningMetadata row={row} />
          <EffectiveTraits row={row} overrides={stored} />
          <Section heading={text('overrideHeading')}>
            <TraitOverrides traits={draft.traits} onChange={draft.change} />
          </Section>
        </Stack>
      </DialogContent>
      <DialogActions sx={{ borderTop: 1, borderColor: 'divider' }}>
        <Button onClick={onClose}>{translate('ra.action.cancel')}</Button>
        <Button variant="contained" disabled={isSaving} onClick={save}>
          {translate('ra.action.save')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

function ReasoningMetadata({ row: { capabilities } }: { row: ProviderModelRow }) {
  const translate = useTexts();
  const text = useTexts('ai.providers.dialog.modelTraits');
  const reasoning = capabilities?.reasoning;
  const facts = {
    reasoningState: reasoningStateText(translate, reasoning),
    reasoningAllowedOptions: describeReasoningOptions(reasoning),
    reasoningDefaultOption: typeof reasoning === 'object' && reasoning.defaultOption,
  };
  return (
    <Section heading={text('reasoningMetadataHeading')}>
      <Facts facts={facts} />
    </Section>
  );
}

/** The traits that apply now. Unsaved changes are not included. */
function EffectiveTraits({ row, overrides }: { row: ProviderModelRow; overrides?: ModelTraits }) {
  const translate = useTexts();
  const text = useTexts('ai.providers.dialog.modelTraits');
  const { modelId, displayName, capabilities, traits, traitsDetectedAt, isMissing } = row;
  const timestamp = formatTimestamp(useLocale(), traitsDetectedAt);
  const { family, reasoningWrapper, reasoningTag, ...supports } = resolveModelTraits({
    candidates: [modelId, displayName],
    capabilities,
    runtimeTraits: traits,
    userOverrides: overrides,
  });
  const detected = timestamp ? text('detectedAt', { timestamp }) : text('detectedNone');
  const facts = {
    family,
    reasoningWrapper: reasoningWrapper && text(`values.wrapper.${reasoningWrapper}`),
    reasoningTag: reasoningTag ? `${reasoningTag.start} … ${reasoningTag.end}` : text('values.none'),
    reasoningEffort: capabilityLabel(translate, supports.supportsReasoningEffort),
    tools: capabilityLabel(translate, supports.supportsTools),
    vision: capabilityLabel(translate, supports.supportsVision),
  };
  return (
    <Section heading={text('detectedHeading')} caption={isMissing ? text('detectedMissing') : detected}>
      <Facts facts={facts} />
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

/** The values by the names of their texts. Those that are empty are unknown. */
function Facts({ facts }: { facts: Record<string, string | false | null | undefined> }) {
  const text = useTexts('ai.providers.dialog.modelTraits');
  return Object.entries(facts).map(([name, value]) => (
    <Box key={name} sx={{ display: 'flex', justifyContent: 'space-between', gap: 2 }}>
      <Typography variant="body2" color="text.secondary">
        {text(`fields.${name}`)}
      </Typography>
      <Typography variant="body2" sx={{ textAlign: 'right' }}>
        {value || text('values.unknown')}
      </Typography>
    </Box>
  ));
}
