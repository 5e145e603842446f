// 110.123456,30.654321: latitude and longitude lead to the door of a masked address.

/** 110.123456, 30.654321°N, 113°56′47″, E113°56.78′: finer than a kilometre */
const DEGREES =
  "(?:[NSEW]|[东西]经|[南北]纬)?\\s?-?\\d{1,3}(?:\\.\\d{3,15}\\s?[°度]?|[°度]\\s?\\d{1,2}(?:\\.\\d{1,6})?\\s?[′'’分](?:\\s?\\d{1,2}(?:\\.\\d{1,6})?\\s?(?:[″\"”秒]|[′'’]{2}))?)(?:\\s?[NSEW](?![A-Za-z]))?";

/** One number, or both of a place */
export const COORDINATES = `${DEGREES}(?:\\s?[,，、;；/／ ]\\s?(?:(?:经度|纬度)[:：]?\\s?)?${DEGREES})?`;

const ARE_COORDINATES = new RegExp(`^[（([]?${COORDINATES}[)）\\]]?$`);

export const areCoordinates = (text: string): boolean => ARE_COORDINATES.test(text);
