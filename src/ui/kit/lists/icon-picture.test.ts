/*
 * Compares the shapes in an icon's picture with those that React renders for the same icon, so
 * their order and attributes must agree.
 */
import Category from '@mui/icons-material/Category';
import PushPin from '@mui/icons-material/PushPin';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { iconPicture } from './icon-picture';

test.each([
  { Icon: PushPin, shapes: ['path'] },
  { Icon: Category, shapes: ['path', 'circle', 'path'] },
])('an icon as a picture has the shapes of the icon: $shapes', ({ Icon, shapes }) => {
  const shapesIn = (drawing: string) =>
    [...drawing.matchAll(/<(path|circle)([^>]*?)\/?>/g)].map(([, shape, attributes]) => ({
      shape,
      attributes,
    }));
  // Encoded, the picture has no `<` that the pattern could match.
  const picture = decodeURIComponent(iconPicture(Icon, '#123456'));
  expect(shapesIn(picture)).toEqual(shapesIn(renderToStaticMarkup(createElement(Icon))));
  // Two empty lists would be equal too, so the expected shapes are checked by name.
  expect(shapesIn(picture).map(({ shape }) => shape)).toEqual(shapes);
  expect(picture).toContain('fill="#123456"');
});
