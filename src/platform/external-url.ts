import { shellModule } from './shell'

/** Opens an address outside the app. "absent": this phone has no way to do so. */
export async function openExternalUrl(url: string): Promise<'opened' | 'failed' | 'absent'> {
  const open = __PHONE__ ? shellModule('links')?.openInBrowser : openInWindow
  if (!open) return 'absent'
  try {
    await open(url)
    return 'opened'
  } catch {
    return 'failed'
  }
}

async function openInWindow(url: string): Promise<void> {
  if (!window.open(url, '_blank')) throw new Error('The browser opened no window')
}
