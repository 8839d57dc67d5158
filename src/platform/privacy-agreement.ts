import { shellModule } from './shell'

/** What the phone's system was told when the app was first opened. A phone that can't be asked counts as a no. */
export function hasAgreedToPrivacyPolicy(): boolean {
  try {
    return shellModule('privacy')?.hasAgreed() === true
  } catch {
    return false
  }
}
