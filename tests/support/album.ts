import { vi } from 'vitest'

/** Begins as every PNG does, so that the app takes it for one. */
const PICTURE = new Uint8Array([137, 80, 78, 71, 13, 10, 26, 10])

/** Puts a picture into the album of the posed phone, for pages that ask for one, until the test ends. */
export function poseAlbum(): void {
  const pictures = { choose: async () => [{ path: '/picked.png' }] }
  Object.assign(window.tavloShell?.modules ?? {}, { pictures, files: { read: async () => PICTURE } })
  // No test draws it.
  vi.stubGlobal('Image', function Picture() {
    return { width: 600, height: 800, decode: async () => undefined }
  })
}
