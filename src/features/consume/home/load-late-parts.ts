import { shallowRef } from 'vue'
import { lazyComponent } from '@/components/lazy-component'
import { pause } from '@/lib/pause'
import { afterFirstPicture } from '@/platform/first-picture'
import { fetchCode } from '@/platform/late-code'

type LateParts = typeof import('./late-parts')

const RETRY_MS = 1500

const importParts = (): Promise<LateParts> => import('./late-parts')

let loading: Promise<LateParts> | undefined

/** A lost connection only delays them. Nobody waits for them, so nobody hears of it. */
export function loadLateParts(): Promise<LateParts> {
  loading ??= load()
  return loading
}

async function load(): Promise<LateParts> {
  try {
    return await importParts()
  } catch {
    await pause(RETRY_MS)
    return load()
  }
}

/** For a viewer who waits for them. */
export const fetchLateParts = (): Promise<LateParts> => (__PHONE__ ? loadLateParts() : fetchCode(importParts))

/** Gives the parts once they are there and the first picture stands. */
export const whenLatePartsCome = (use: (parts: LateParts) => void): void =>
  afterFirstPicture(() => void loadLateParts().then(use))

/** Turns true with them. */
export const haveLatePartsCome = shallowRef(false)
whenLatePartsCome(() => (haveLatePartsCome.value = true))

export const AdjacentOpeningFrame = lazyComponent(async () => ({ default: (await importParts()).AdjacentOpeningFrame }))
export const NextVideoTransport = lazyComponent(async () => ({ default: (await importParts()).NextVideoTransport }))
export const SoundInvitation = lazyComponent(async () => ({ default: (await importParts()).SoundInvitation }))
export const DanmakuComposer = lazyComponent(async () => ({ default: (await importParts()).DanmakuComposer }))
export const DanmakuLayer = lazyComponent(async () => ({ default: (await importParts()).DanmakuLayer }))
export const HomeLandscapeLayer = lazyComponent(async () => ({ default: (await importParts()).HomeLandscapeLayer }))
