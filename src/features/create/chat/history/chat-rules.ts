/*
 * Small helpers without state of their own, for request ids, composer input, settings and routes.
 */
import { createUuid } from '@/platform/random'

export const newClientRequestId = (): string => createUuid()

export const composerHasInput = (composer: { draft: string; isRecording: boolean; isRecognizing: boolean }): boolean =>
  composer.draft.trim() !== '' || composer.isRecording || composer.isRecognizing

/** A setting that is missing counts as on. */
export const enabledUnlessFalse = (value: unknown): boolean => value !== false

export function isCreateEntryRoute(isEnabled: boolean, route: string): boolean {
  // '/pages/create/create-entry/?a=1' loses its query here and its outer slashes below, so it
  // matches.
  const [path = ''] = route.split(/[?#]/)
  return isEnabled && path.replace(/^\/+|\/+$/g, '') === 'pages/create/create-entry'
}
