/*
 * Drives the asset library screen through its port instead of through plain data: each state
 * supplies a port whose `list` answers, hangs, returns nothing or rejects.
 */
import { AssetLibraryPortError, type AssetLibraryPort } from '@/features/me/library-v1/asset-library-port'
import { createLocalPreviewAssetPort } from '@/features/me/library-v1/preview-port'
import { sampleOf } from '../screen-sample'

/**
 * This promise never settles, which holds the screen in its loading state.
 */
const never = new Promise<never>(() => undefined)

/** Without the preview's way to new assets, as every build has it. */
const portWith = (list: AssetLibraryPort['list']): AssetLibraryPort => ({
  ...createLocalPreviewAssetPort(),
  preview: false,
  list,
})
const nothing = { items: [], nextCursor: null, counts: { character: null, prop: null, scene: null } }
/**
 * Just the error is built here. The rejected promise is made inside `list`, so no unhandled
 * rejection arises while the module loads.
 */
const refusal = new AssetLibraryPortError('资产读取失败，请重试或联系管理员检查项目接入权限', 'unavailable')

export default {
  AssetLibraryScreen: sampleOf(() => import('@/features/me/library-v1/AssetLibraryScreen.vue'), {
    route: 'pages/me/my-assets',
    shell: { insetTop: 'chrome', bodyMode: 'overlay' },
    states: {
      full: { port: createLocalPreviewAssetPort() },
      loading: { port: portWith(() => never) },
      empty: { port: portWith(async () => nothing) },
      failed: { port: portWith(() => Promise.reject(refusal)) },
    },
  }),
}
