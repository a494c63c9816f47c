import { Box, type BoxProps } from '@mui/material';

/** The panel of a tab. Its content is rendered only while the tab is selected. */
export function SidebarTabPanel({
  value,
  index,
  children,
  ...props
}: BoxProps & { value: number; index: number }) {
  const isSelected = value === index;
  return (
    <Box
      role="tabpanel"
      id={`sidebar-tabpanel-${index}`}
      aria-labelledby={`sidebar-tab-${index}`}
      hidden={!isSelected}
      {...props}
      sx={
        isSelected ? { display: 'flex', flexDirection: 'column', flexGrow: 1, minHeight: 0, p: 2 } : undefined
      }
    >
      {isSelected && children}
    </Box>
  );
}
