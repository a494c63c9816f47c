/*
 * Lays out a form field with a label row and an optional description above it. `LabeledField`
 * hands its props on to `Header`, which builds the row from the label, an info button, an icon and
 * further actions. The field itself comes in as `children` and is not changed, so the caller has
 * to give it the id that the label points at. The only state is in `InfoButton`, which remembers
 * where its popover is anchored.
 */
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import {
  Box,
  ButtonBase,
  FormLabel,
  IconButton,
  Popover,
  Stack,
  type SxProps,
  type Theme,
} from '@mui/material';
import Typography from '@mui/material/Typography';
import { type MouseEvent, type ReactNode, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../look/Tooltip';

export interface LabeledFieldProps {
  /**
   * Without it the whole label row is left out, and with it the info button, the icon and the
   * actions. The description still appears.
   */
  staticLabel?: string;
  /** The name of the field, which the label points at. */
  source: string;
  children: ReactNode;
  helperDescription?: ReactNode;
  infoPopover?: ReactNode;
  /** Shown only together with its tooltip. */
  endIcon?: ReactNode;
  /**
   * Also the accessible name of the icon when it is a button.
   */
  endIconTooltip?: string;
  /**
   * Without it the icon is plain content with a tooltip and cannot be pressed.
   */
  onEndIconClick?: () => void;
  /**
   * Makes the label a button. It then no longer points at the field, so a click on it does not
   * move the focus there.
   */
  onLabelClick?: (event: MouseEvent<HTMLElement>) => void;
  /**
   * Has an effect only together with `onLabelClick`.
   */
  labelButtonAriaLabel?: string;
  /**
   * Stands at the far end of the label row, pushed there by an automatic margin.
   */
  headerActions?: ReactNode;
  sx?: SxProps<Theme>;
}

/** A form field under a label of its own, with room for help and controls beside the label. */
export function LabeledField(props: LabeledFieldProps) {
  const { staticLabel, children, helperDescription, sx } = props;
  return (
    <Stack sx={sx}>
      {children}
      {/* The label is shown first but comes last in the page, so that Tab reaches the field before its help. */}
      <Box sx={{ order: -1 }}>
        {staticLabel && <Header {...props} staticLabel={staticLabel} />}
        {helperDescription && (
          <Typography variant="body2" color="text.secondary" sx={{ mb: 0.5 }}>
            {helperDescription}
          </Typography>
        )}
      </Box>
    </Stack>
  );
}

type HeaderProps = LabeledFieldProps & { staticLabel: string };

function Header({ source, staticLabel, infoPopover, headerActions, ...props }: HeaderProps) {
  // The minimum height keeps rows with and without small buttons equally high. For the source
  // 'title', the open popover has the id 'info-popover-title'.
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, minHeight: 32 }}>
      <Label
        source={source}
        text={staticLabel}
        onClick={props.onLabelClick}
        name={props.labelButtonAriaLabel}
      />
      {infoPopover && <InfoButton id={`info-popover-${source}`}>{infoPopover}</InfoButton>}
      <EndIcon {...props} />
      {headerActions && <Box sx={{ ml: 'auto' }}>{headerActions}</Box>}
    </Box>
  );
}

/** A button that explains a field in a popover, which has the `id` while it is open. */
export function InfoButton({ id, children }: { id?: string; children: ReactNode }) {
  const translate = useTexts();
  // The button that was pressed, which serves as both the position and the open state: null means
  // closed.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <>
      <Tooltip title={translate('system.common.moreInformation')}>
        <IconButton size="small" onClick={(event) => setAnchor(event.currentTarget)}>
          <InfoOutlined fontSize="small" />
        </IconButton>
      </Tooltip>
      <Popover
        id={anchor ? id : undefined}
        open={Boolean(anchor)}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        slotProps={{ paper: { sx: { maxWidth: 400, p: 2 } } }}
      >
        {children}
      </Popover>
    </>
  );
}

function Label(props: {
  source: string;
  text: string;
  name?: string;
  onClick?: LabeledFieldProps['onLabelClick'];
}) {
  const { source, text, name, onClick } = props;
  // The browser links label and field by id, so `source` must equal the id of the input for a
  // click to focus it.
  if (!onClick) return <FormLabel htmlFor={source}>{text}</FormLabel>;
  return (
    <ButtonBase
      onClick={onClick}
      aria-label={name}
      sx={{ borderRadius: 1, px: 0.5, ml: -0.5, '&:hover': { backgroundColor: 'action.hover' } }}
    >
      <FormLabel component="span">{text}</FormLabel>
    </ButtonBase>
  );
}

type EndIconProps = Pick<LabeledFieldProps, 'endIcon' | 'endIconTooltip' | 'onEndIconClick'>;

function EndIcon({ endIcon, endIconTooltip, onEndIconClick }: EndIconProps) {
  // An icon without a tooltip would be unexplained and, as a button, would have no name, so
  // nothing is drawn.
  if (!endIcon || !endIconTooltip) return null;
  return (
    <Tooltip title={endIconTooltip}>
      {onEndIconClick ? (
        <IconButton
          size="small"
          aria-label={endIconTooltip}
          onClick={(event) => {
            // Keeps the click from also reaching React click handlers of elements around the
            // field.
            event.stopPropagation();
            onEndIconClick();
          }}
        >
          {endIcon}
        </IconButton>
      ) : (
        <Box component="span" sx={{ display: 'inline-flex' }}>
          {endIcon}
        </Box>
      )}
    </Tooltip>
  );
}
