// 3-1102, 301室: in which home of an estate somebody lives. Only the label tells such a number from others.

import { toSimplified } from '#shared/entities/traditional-script.ts';

/** Of a classroom, a laboratory or a server room it says nothing about a person. */
export const ROOM_LABEL =
  '(?:(?<![机药票])房号|房间号|房屋编?号|门牌(?:号码?)?|(?:宿舍|寝室|商铺|铺位|车位)编?号|(?<![教议诊验制电术])室号|[栋幢座楼元层][-－/／、][室房户]号?)';
const IS_LABEL = new RegExp(`${ROOM_LABEL}$`);
const ROOM_NUMBER = /^(?=.*\d)[A-Z\d#栋幢座号楼层单元室房铺户区期东西南北之一二三四五六七八九十－—-]{3,20}$/i;

export const isRoomLabel = (label: string): boolean => IS_LABEL.test(toSimplified(label));

export const isRoomNumber = (text: string): boolean =>
  ROOM_NUMBER.test(toSimplified(text).normalize('NFKC').replace(/\s/g, ''));
