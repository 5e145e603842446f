/** After which the same work may succeed once the password has been entered. */
export const needsPassword = (code = '') => /^KEY_HIERARCHY_(?:LOCKED|NOT_CONFIGURED|DEVICE_\w+)$/.test(code);
