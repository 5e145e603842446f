/** The system draws the title bar and the window's buttons; a second title bar would only take space. */
export const hasSystemFrame = window.hostBridge?.windowFrame() !== 'page';
