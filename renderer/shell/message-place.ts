/** Where a screen puts a message of its own, so that all messages stand at one place. */
export const MESSAGE_PLACE = '#screen-message';
