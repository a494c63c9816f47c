/** The icons of the editor's own blocks, for their headers and for menus. */
export { default as LoreIcon } from '@mui/icons-material/AutoStories';
export { default as BeatIcon } from '@mui/icons-material/Movie';
export { default as SectionIcon } from '@mui/icons-material/Segment';
