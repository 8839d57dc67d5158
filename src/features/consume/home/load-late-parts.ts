import { shallowRef } from 'vue'
import { lazyComponent } from '@/components/lazy-component'
import { afterFirstPicture } from '@/platform/first-picture'
import { fetchCode, loadInSilence } from '@/platform/late-code'

type LateParts = typeof import('./late-parts')

const importParts = (): Promise<LateParts> => import('./late-parts')

let loading: Promise<LateParts> | undefined

/** Nobody waits for them. */
export function loadLateParts(): Promise<LateParts> {
  loading ??= loadInSilence(importParts)
  return loading
}

/** For a viewer who waits for them. */
export const fetchLateParts = (): Promise<LateParts> => (__PHONE__ ? loadLateParts() : fetchCode(importParts))

/** Gives the parts once they are there and the first picture stands. */
export const whenLatePartsCome = (use: (parts: LateParts) => void): void =>
  afterFirstPicture(() => void loadLateParts().then(use))

/** Turns true with them. */
export const haveLatePartsCome = shallowRef(false)
whenLatePartsCome(() => (haveLatePartsCome.value = true))

// These come by themselves.
export const AdjacentOpeningFrame = lazyComponent(async () => ({
  default: (await loadLateParts()).AdjacentOpeningFrame,
}))
export const NextVideoTransport = lazyComponent(async () => ({ default: (await loadLateParts()).NextVideoTransport }))
export const SoundInvitation = lazyComponent(async () => ({ default: (await loadLateParts()).SoundInvitation }))
export const DanmakuLayer = lazyComponent(async () => ({ default: (await loadLateParts()).DanmakuLayer }))

// These are asked for.
export const DanmakuComposer = lazyComponent(async () => ({ default: (await importParts()).DanmakuComposer }))
export const HomeLandscapeLayer = lazyComponent(async () => ({ default: (await importParts()).HomeLandscapeLayer }))
