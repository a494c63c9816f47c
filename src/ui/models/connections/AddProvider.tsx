/*
 * Offers a card for each service in a fixed list, from which the writer adds a connection.
 * AddProvider counts the existing connections of each kind and hands the count to the card. A
 * click on a card's button calls providers.add with the key of the service and the onAdded
 * callback of the parent. Names, badges and links come from the shared provider definitions, so a
 * card holds no data of its own.
 */
import { Box, Button, Card, Chip, Typography } from '@mui/material';
import { providerDefinitions } from '#shared/models/providers';
import type { FeatureBadge, ProviderKey } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
import { useWebLink } from '../../kit/link';
import { readableChipSx } from './ConnectionList';
import { providerSummary } from './connection-labels';
import { ProviderBadge } from './ProviderBadge';
import type { Connections } from './use-connections';

/** The services that can be added. Stored connections to the other ones work, too. */
const offered: ProviderKey[] = ['lmstudio', 'ollama', 'openai'];

interface AddProviderProps {
  providers: Connections;
  /**
   * Handed to providers.add unchanged, so this component does not learn the new id itself.
   */
  onAdded: (id: string) => void;
  onBack: () => void;
}

/** The choice of a service for a new connection. */
export function AddProvider({ providers, onAdded, onBack }: AddProviderProps) {
  const text = useTexts('ai.providers.dialog');
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', mb: 1 }}>
        <Typography variant="h6" component="h2">
          {text('addProvider.heading_action_behavior')}
        </Typography>
        {/* This button takes the focus, because the one that led here may be gone. Tab leads on to the cards. */}
        <Button autoFocus onClick={onBack}>
          {text('addProvider.backButton_action_command')}
        </Button>
      </Box>
      <Typography variant="body2" color="text.secondary" sx={{ mb: 2 }}>
        {text('emptyState.whatToInstall')}
      </Typography>
      <Box sx={{ display: 'grid', gap: 2, gridTemplateColumns: 'repeat(auto-fill, minmax(260px, 1fr))' }}>
        {offered.map((providerKey) => (
          <ProviderAddCard
            key={providerKey}
            providerKey={providerKey}
            count={
              providers.connections.filter((connection) => connection.providerKey === providerKey).length
            }
            onAdd={() => providers.add(providerKey, onAdded)}
          />
        ))}
      </Box>
    </>
  );
}

interface ProviderAddCardProps {
  providerKey: ProviderKey;
  /** The number of existing connections of this kind. */
  count: number;
  /**
   * Takes no arguments, because the parent has already bound the service and its callback.
   */
  onAdd: () => void;
}

/**
 * Adding stays possible when connections of the kind exist. The count merely adds a line: with 0
 * it is left out, with 2 the text receives smart_count 2 and can choose its plural form.
 */
function ProviderAddCard({ providerKey, count, onAdd }: ProviderAddCardProps) {
  const translate = useTexts();
  // A service without a help or website address simply gets no button for it.
  const { displayName, featureBadges, helpUrl, websiteUrl } = providerDefinitions[providerKey];
  const text = useTexts('ai.providers.dialog');
  // Several cards show the same button text, so the aria-label of the button appends the name of
  // the service to tell them apart.
  return (
    <Card
      component="section"
      aria-label={displayName}
      variant="outlined"
      sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, p: 2 }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <ProviderBadge providerKey={providerKey} />
        <Typography variant="subtitle1" component="h3">
          {displayName}
        </Typography>
      </Box>
      <Typography variant="body2" color="text.secondary">
        {providerSummary(translate, providerKey)}
      </Typography>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5 }}>
        {featureBadges.map((badge) => (
          <FeatureChip key={badge.label} {...badge} />
        ))}
      </Box>
      {count > 0 && (
        <Typography variant="body2" color="success.main">
          {text('addProvider.alreadyUsing', { smart_count: count })}
        </Typography>
      )}
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mt: 'auto' }}>
        {helpUrl && <WebLink address={helpUrl} text={text('addProvider.docsLink')} />}
        {websiteUrl && <WebLink address={websiteUrl} text={text('addProvider.websiteLink')} />}
        <Button
          variant="contained"
          size="small"
          onClick={onAdd}
          aria-label={`${text('actions.add_settings_action_command')}: ${displayName}`}
          sx={{ ml: 'auto' }}
        >
          {text('actions.add_settings_action_command')}
        </Button>
      </Box>
    </Card>
  );
}

/**
 * A component of its own, because useWebLink is a hook. The card can then leave out a link without
 * changing the order of its own hooks.
 */
const WebLink = ({ address, text }: { address: string; text: string }) => (
  <Button size="small" {...useWebLink(address)}>
    {text}
  </Button>
);

/** Translates a badge. Its translation key is its name without spaces. */
function FeatureChip({ label, color }: FeatureBadge) {
  const translate = useTexts();
  // The pattern removes hyphens, punctuation and non-ASCII letters as well as spaces: 'On-device
  // use' would become 'Ondeviceuse'. The value under _ is the text to show when no translation
  // exists, so a new badge appears under its plain label.
  const text = translate(`ai.providers.badges.${label.replace(/\W/g, '')}`, { _: label });
  return <Chip size="small" variant="outlined" color={color} label={text} sx={readableChipSx} />;
}
