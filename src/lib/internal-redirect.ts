interface RedirectRules {
  /** A path may go on after its prefix, or bring a query. */
  allowedPrefixes: readonly string[]
  fallback: string
}

/** Keeps a redirect that came from outside within the app. */
export function sanitizeInternalRedirect(
  candidate: string | null | undefined,
  { allowedPrefixes, fallback }: RedirectRules,
): string {
  const path = candidate?.trim() ?? ''
  // eslint-disable-next-line no-control-regex
  const isSafe = /^\/(?!\/)[^\u0000-\u0020\u007f\\]*$/.test(path)
  return isSafe && allowedPrefixes.some((prefix) => path.startsWith(prefix)) ? path : fallback
}
