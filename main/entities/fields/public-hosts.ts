/** The hosts with which anybody may have an address */
export const PUBLIC_HOST =
  /^(?:(?:vip\.)?(?:qq|foxmail|163|126|yeah|188|139|189|wo|sina|sohu|tom|21cn|aliyun|gmail|googlemail|hotmail|outlook|live|msn|yahoo|icloud|me|mac|aol|gmx|proton|protonmail|naver|china)(?:\.[a-z]{2,3}){1,2})$/i;
