/** Under this key a window keeps its name, by which its waiting texts know it. */
export const WINDOW_NAME_KEY = 'lumo.createChat.windowId.v1'
