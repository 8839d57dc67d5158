let isClearing = false

/**
 * True while the user's own sign-out clears the session. The page where they did it leads on, so those who hear the
 * session end must not send them to the sign-in page.
 */
export function isSigningOut(): boolean {
  return isClearing
}

export function markSigningOut(clearSession: () => void): void {
  isClearing = true
  try {
    clearSession()
  } finally {
    isClearing = false
  }
}
