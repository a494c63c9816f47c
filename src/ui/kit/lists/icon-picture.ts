import type SvgIcon from '@mui/material/SvgIcon';
import { Children, isValidElement, type ReactElement, type ReactNode } from 'react';

/**
 * The address of an icon as an image for a style sheet. The browser visits every SVG element of the page at each typed
 * letter: 300 of them take a tenth of the letter's time in a long novel.
 */
export function iconPicture(Icon: typeof SvgIcon, color: string): string {
  const shapes = Children.toArray(shapesOf(Icon)).map(writeShape).join('');
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="${color}">${shapes}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`;
}

/** Returns the shapes of an icon. The library exports only components, so this calls the component's render function. */
function shapesOf(Icon: typeof SvgIcon): ReactNode {
  const { type } = Icon as unknown as {
    type: { render: (props: object, ref: null) => ReactElement<{ children: ReactNode }> };
  };
  return type.render({}, null).props.children;
}

function writeShape(shape: ReactNode): string {
  if (!isValidElement<Record<string, string>>(shape)) return '';
  const attributes = Object.entries(shape.props).map(([name, value]) => {
    const attribute = name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    return ` ${attribute}="${value}"`;
  });
  return `<${shape.type}${attributes.join('')}/>`;
}
