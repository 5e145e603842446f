import { expect, test } from 'vitest';
import { matchIn } from '#tests/helpers/placed-match.ts';
import { withAnnouncedBodies } from './announced-bodies.ts';
import { withJournals } from './journals.ts';
import { withParties } from './party-heads.ts';
import { withProductNames } from './product-names.ts';
import { withVillages } from './villages.ts';

type Found = [type: string, original: string];
const inOrder = (found: ReturnType<typeof withJournals>) =>
  found.toSorted((a, b) => a.position.start - b.position.start).map(({ original }) => original);

test.each<[string, Found[], string[]]>([
  [
    '车队绕行青屯村。青屯村路口积水，青屯村民已报修，以上青屯村已知',
    [],
    ['青屯村', '青屯村', '青屯', '青屯村'],
  ],
  [
    '云岭镇东青溪村农田\n东青溪村的水库，在东青溪与西青溪之间\n青溪村签字',
    [['address', '青溪村']],
    ['东青溪村', '东青溪村', '东青溪', '西青溪', '青溪村'],
  ],
  [
    '该项目为青屯村城中村改造项目，属西溪村棚户区改造，路过砺岭村整村搬迁点，推进城中村改造，某村旧村改造',
    [],
    ['青屯村', '西溪村', '砺岭村'],
  ],
  [
    '来到附近村，涉及多个村旧村改造，部分村城中村改造，走访贫困村，回到农村，镇政府包村，乡镇扶贫村，位于城中村，前往该村，全镇各村，来到青屯村落',
    [],
    [],
  ],
  [
    '东至青屯村河堤，起于砺岭公路，止于规划道路，东至水泥路，南至高速公路。项目名称：西溪村污水管网建设工程，美丽乡村建设项目',
    [],
    ['青屯村', '砺岭公路', '西溪村'],
  ],
  [
    '东至一级公路，南至步行街，西至发展路，北至砂石路，他不止于一条路，发展路径清晰，安置村建设项目，住在美丽村，走访宜居村庄',
    [],
    ['发展路', '美丽村'],
  ],
])('villages in %s', (text, found, expected) => {
  const matches = found.map(([type, original]) => matchIn(text, original, {}, type));
  expect(inOrder(withVillages(text, matches))).toEqual(expected);
});

test.each<[string, Found[], string[]]>([
  [
    '《青禾与学刊》杂志社，见《青禾与学刊》杂志。《青禾与学刊》杂志社编辑部',
    [['org_name', '与学刊》杂志社']],
    ['《青禾与学刊》杂志社', '《青禾与学刊》', '《青禾与学刊》杂志社编辑部'],
  ],
  ['发表于《青禾学刊》杂志', [], []],
])('journals in %s', (text, found, expected) => {
  const matches = found.map(([type, original]) => matchIn(text, original, {}, type));
  expect(inOrder(withJournals(text, matches))).toEqual(expected);
});

test.each<[string, Found[], string[]]>([
  ['开发《灵禾账务》软件产品，灵禾账务上线后', [['org_name', '灵禾']], ['灵禾账务', '灵禾账务']],
  ['花木问答网设计合同\n花木问答网软件由乙方维护', [], ['花木问答网', '花木问答网']],
  ['金属过滤网产品开发协议\n使用《财务管理》软件', [], []],
  ['校园网设计合同\n校园网软件由乙方提供', [], []],
])('products in %s', (text, found, expected) => {
  const matches = found.map(([type, original]) => matchIn(text, original, {}, type));
  expect(inOrder(withProductNames(text, matches))).toEqual(expected);
});

test.each<[string, Found[], string[]]>([
  [
    'NGO海口砺行、海口云川中心，海口云汐社创始人，砺行的项目',
    [['org_name', '海口云川']],
    ['海口砺行', '海口云川中心', '海口云汐社', '砺行'],
  ],
  ['云汐里海口招聘店长，被告禾里居诚聘厨师，给云轩招聘厨师', [], ['云汐里', '禾里居', '给云轩']],
  ['我单位委托禾里居招聘厨师，通过砺汐行招聘店长', [], ['禾里居', '砺汐行']],
  ['收银员招聘，海州市公开招聘教师，我司现招聘会计，第二届双选招聘会', [], []],
  ['八极拳创始人，公司、子公司、创始人均应签字，各单位负责人，NGO的项目负责人', [], []],
])('bodies that hire or that somebody has founded in %s', (text, found, expected) => {
  const matches = found.map(([type, original]) => matchIn(text, original, {}, type));
  expect(inOrder(withAnnouncedBodies(text, matches))).toEqual(expected);
});

test.each<[string, Found[], string[]]>([
  [
    '验收单\n\n甲方\n\nK7+3\n\n乙方\n\nB_Larchers\n\n验收项',
    [['org_name', 'Larchers']],
    ['K7+3', 'B_Larchers'],
  ],
  ['甲方：云帆-2队A组\n乙方（承租方）：禾里Bar\n', [], ['云帆-2队A组', '禾里Bar']],
  [
    '甲方：青禾商贸有限公司\n乙方：李沐禾\n',
    [['org_name', '青禾商贸有限公司']],
    ['青禾商贸有限公司', '李沐禾'],
  ],
  ['二楼的承租单位为砺岚健身，租期三年', [], ['砺岚健身']],
  ['律师函\nnorvatech（下称“贵司”）：\n我司要求贵司停止侵权', [], ['norvatech']],
  ['沈岚先生（下称“贵方”）：\n用户（以下简称“你方”）应付款', [['name_cn', '沈岚']], ['沈岚']],
  ['甲方\n\n权利义务\n\n乙方\n\n联系电话\n', [], []],
  ['甲方：XXX\n乙方：XXX\n甲方：同意\n乙方：收款后三日内\n承租方为本地企业。', [], []],
])('parties in %s', (text, found, expected) => {
  const matches = found.map(([type, original]) => matchIn(text, original, {}, type));
  expect(inOrder(withParties(text, matches))).toEqual(expected);
});
