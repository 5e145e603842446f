import { expect, it } from 'vitest';
import { entitiesFrom } from './entity-list.ts';
import { getRenderableEntities } from './renderable.ts';

it('the faces in pictures are in the way of no text, nor of each other', () => {
  const document = { text: '覃玉海到场。', markdown: null, pictures: [] };
  const face = (imagePath: string, x: number) => ({
    ...{ type: 'face', original: '人脸', position: { start: 0, end: 0 }, confidence: 1 },
    meta: { imagePath, imageBbox: { x, y: 0, width: 50, height: 50 }, no_text_replace: true },
  });
  const name = {
    ...{ type: 'name_cn', original: '覃玉海', position: { start: 0, end: 3 }, confidence: 1 },
    meta: {},
  };
  const found = entitiesFrom([name, face('a.png', 0), face('a.png', 90), face('b.png', 0)], document);
  const { entities, conflicts } = getRenderableEntities(found, document);
  expect([entities.length, conflicts]).toEqual([4, []]);
});
