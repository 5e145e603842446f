import { expect, it } from 'vitest';
import { parseVmlFraction, parseVmlPointPair, placeVmlBox } from './legacy-vml.ts';

it('places a child in the coordinates of its group, and lets no other style through', () => {
  const frame = { origin: [100, 0], extent: [200, 200] } as const;
  const style = placeVmlBox('left:200;top:0;width:100;height:2cm;rotation:90;background:url(x)', 'x', frame);
  expect(style).toMatchObject({ position: 'absolute', left: '50%', top: '0%', width: '50%', height: '2cm' });
  expect(style.transform).toBe('rotate(90deg) scale(-1, 1)');
  expect(style).not.toHaveProperty('background');
});

it('reads fractions and pairs in all their forms', () => {
  expect(['32768f', '10%', '.25', 'x', undefined].map((text) => parseVmlFraction(text))).toEqual([
    0.5, 0.1, 0.25, 0, 0,
  ]);
  expect(['2, 3', ',3', '1', 'a,b'].map((text) => parseVmlPointPair(text, [9, 9]).join())).toEqual([
    '2,3',
    '0,3',
    '9,9',
    '9,9',
  ]);
});
