let signOutsUnderWay = 0

/**
 * True while the user signs out. The page where they do it leads on, so those who hear the session end must not send
 * them to the sign-in page.
 */
export function isSigningOut(): boolean {
  return signOutsUnderWay > 0
}

/** All of it counts: once the service has ended the session, any other request may find that out before its answer comes. */
export async function markSigningOut<T>(signOut: () => Promise<T>): Promise<T> {
  signOutsUnderWay += 1
  try {
    return await signOut()
  } finally {
    signOutsUnderWay -= 1
  }
}
