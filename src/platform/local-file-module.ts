/** Reading local files takes much code and is seldom needed, so it is loaded on first use. */
export const localFileModule = (): Promise<typeof import('./local-file-bytes')> => import('./local-file-bytes')
