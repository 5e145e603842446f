import { COORDINATES } from '../fields/coordinates.ts';
import type { MustRedactRule } from './findings.ts';

/** 坐标：110.123456,30.654321, 经度113.946512, GPS: 30.654321°N, 104.063211°E; 东经113°56′47″ needs no label. */
const LABELED = new RegExp(
  `(?:经纬度?|坐标|[经纬]度|定位(?!\\s?\\d+\\.\\d+\\s?[mμ]?m)|(?<![A-Za-z])(?:GPS|[Ll]ongitude|[Ll]atitude|[Ll]at|[Ll]ng))(?:位置|信息)?[:：为是\\s（(]{0,4}(?<value>${COORDINATES})(?!\\d|\\.\\d|\\s?[mμ]m)|` +
    `(?<![\\d.])(?=(?:[东西]经|[南北]纬)\\s?\\d)(?<alone>${COORDINATES})(?!\\d|\\.\\d)`,
  'dg',
);

export const findCoordinates: MustRedactRule = (text, findings) => {
  for (const { groups, indices } of text.matchAll(LABELED)) {
    const name = groups!.value === undefined ? 'alone' : 'value';
    const span = { start: indices!.groups![name]![0], end: indices!.groups![name]![1] };
    // Their digits may look like a phone.
    for (const part of findings.inside(span)) findings.remove(part);
    const finding = { rule: 'coordinates', ruleId: 'address', type: 'address' };
    findings.add({ ...finding, original: groups![name]!, start: span.start, confidence: 0.92 });
  }
};
