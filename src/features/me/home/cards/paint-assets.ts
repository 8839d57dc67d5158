import type { InjectionKey, Ref } from 'vue'

/** What a region knows of its pictures, by their paint keys. Without it, each picture remembers only its own failure. */
export interface MinePaintAssets {
  /** Those that have failed. */
  fallbacks: Readonly<Ref<readonly string[]>>
  fail(paintKey: string): void
}

export const minePaintAssetsKey: InjectionKey<MinePaintAssets> = Symbol('mine-paint-assets')
