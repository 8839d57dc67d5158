import { shallowRef } from 'vue'
import { lazyComponent } from '@/components/lazy-component'
import { afterFirstPicture } from '@/platform/first-picture'

type LateParts = typeof import('./late-parts')

const RETRY_MS = 1500

let loading: Promise<LateParts> | undefined

/** A lost connection only delays them. */
export function loadLateParts(): Promise<LateParts> {
  loading ??= load()
  return loading
}

async function load(): Promise<LateParts> {
  try {
    return await import('./late-parts')
  } catch {
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    return load()
  }
}

/** Gives the parts once they are there and the first picture stands. */
export const whenLatePartsCome = (use: (parts: LateParts) => void): void =>
  afterFirstPicture(() => void loadLateParts().then(use))

/** Turns true with them. */
export const haveLatePartsCome = shallowRef(false)
whenLatePartsCome(() => (haveLatePartsCome.value = true))

export const AdjacentOpeningFrame = lazyComponent(async () => ({
  default: (await loadLateParts()).AdjacentOpeningFrame,
}))
export const NextVideoTransport = lazyComponent(async () => ({ default: (await loadLateParts()).NextVideoTransport }))
export const DanmakuComposer = lazyComponent(async () => ({ default: (await loadLateParts()).DanmakuComposer }))
export const DanmakuLayer = lazyComponent(async () => ({ default: (await loadLateParts()).DanmakuLayer }))
export const HomeLandscapeLayer = lazyComponent(async () => ({ default: (await loadLateParts()).HomeLandscapeLayer }))
