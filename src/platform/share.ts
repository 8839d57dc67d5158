import { shellModule, type ShareModule } from './shell'
import { isHarmonyOsApp, readSystemInfo } from './system-info'

export interface ShareRuntime {
  /** "web": a browser has no app to hand a link to. */
  platform: 'app' | 'web'
  getShareProviders(): Promise<string[]>
  /** `onInvoked` runs as soon as the phone has taken the call, before anybody has chosen anything. */
  share(card: Parameters<ShareModule['share']>[0], onInvoked?: () => void): Promise<void>
  shareWithSystem(card: Parameters<ShareModule['shareWithSystem']>[0], onInvoked?: () => void): Promise<void>
}

/** Not every phone has a share sheet of its own. */
export const canShareWithSystem = (): boolean =>
  createShareRuntime().platform === 'app' && shellModule('share')?.shareWithSystem !== undefined

export function createShareRuntime(): ShareRuntime {
  const share = shellModule('share')
  const system = readSystemInfo()
  const isApp = system?.family?.trim().toLowerCase() === 'app' || isHarmonyOsApp(system)

  async function call<Card>(
    action: ((card: Card) => Promise<void>) | undefined,
    card: Card,
    onInvoked?: () => void,
  ): Promise<void> {
    if (!action) throw new Error('This phone offers no such way to share')
    const result = action(card)
    onInvoked?.()
    await result
  }

  return {
    platform: isApp ? 'app' : 'web',
    getShareProviders: async () => (await share?.providers?.()) ?? [],
    share: (card, onInvoked) => call(share?.share, card, onInvoked),
    shareWithSystem: (card, onInvoked) => call(share?.shareWithSystem, card, onInvoked),
  }
}

/** Hands a picture on the phone to another app. */
export async function sharePicture(path: string): Promise<void> {
  const share = shellModule('share')?.shareWithSystem
  if (!share) throw new Error('This phone can share no pictures')
  await share({ type: 'image', imageUrl: path })
}

/** Where the browser itself can hand a file to another app. */
export async function sharePictureInBrowser(path: string, name: string): Promise<void> {
  const picture = await (await fetch(path)).blob()
  const files = [new File([picture], name, { type: picture.type })]
  if (!navigator.canShare?.({ files })) throw new Error('image_share_unavailable')
  await navigator.share({ files })
}
