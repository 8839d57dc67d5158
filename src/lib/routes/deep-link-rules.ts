/*
 * Judges whether a link's parameters fit the screen that its path names. The names are checked
 * against the contract first. Then an entry of `SCREEN_RULES`, where the screen has one, looks at
 * values and combinations. `checkParams` in deep-link.ts runs the two in that order and turns a
 * rule's text into a 'malformed' rejection; null means that nothing is wrong.
 */
import type { ContractScreen, DEEP_LINK_CONTRACT } from './deep-link-contract'

export type DeepLinkReason =
  | 'malformed'
  | 'open_redirect'
  | 'unsupported_scheme'
  | 'unknown_host'
  | 'unknown_path'
  | 'sensitive_param'
  | 'unknown_param'
  | 'intent_expired'
  | 'intent_replay'

/** Reason and message are for the log; no user sees them. */
export interface DeepLinkRejection {
  ok: false
  reasonCode: DeepLinkReason
  message: string
}

export type LinkParams = Readonly<Record<string, string>>

export function deepLinkRejection(reasonCode: DeepLinkReason, message: string): DeepLinkRejection {
  return { ok: false, reasonCode, message }
}

export function checkLinkParams(
  screen: ContractScreen,
  params: LinkParams,
  contract: Pick<typeof DEEP_LINK_CONTRACT, 'forbiddenQueryKeys'>,
): DeepLinkRejection | null {
  for (const name of Object.keys(params)) {
    // Must come before the allowlist, so that "Token" is reported as sensitive and not merely as
    // unknown. Only this comparison ignores case, and it needs the contract's forbidden keys in
    // lower case; "ID" does not pass for an allowed "id".
    if (contract.forbiddenQueryKeys.includes(name.toLowerCase())) {
      return deepLinkRejection('sensitive_param', `param ${name} is forbidden`)
    }
    if (!screen.allowedParams.includes(name)) {
      return deepLinkRejection('unknown_param', `param ${name} is not allowlisted`)
    }
  }
  return null
}

/** A link to the create tab opens a chat, begins a new one, or carries nothing. Gives what is wrong with it. */
export function checkCreateEntryParams(params: LinkParams): string | null {
  // Sorting makes the order in the link irrelevant, and one name too many changes the joined text,
  // so `chatId` together with `conversationId` is refused.
  const names = Object.keys(params).sort().join()
  const isAccepted =
    names === '' ||
    (names === 'chatId' && isChatId(params.chatId)) ||
    (names === 'chatOperation,conversationId' && params.chatOperation === 'new' && isChatId(params.conversationId))
  return isAccepted ? null : 'create-entry requires one chatId or a new operation with conversationId'
}

/**
 * A missing id becomes '' and fails the minimum length of 1.
 */
function isChatId(id = ''): boolean {
  // eslint-disable-next-line no-control-regex
  return /^[^\s\\\u0000-\u001f\u007f]{1,256}$/.test(id)
}

/** What single screens ask of their parameters beyond the names. Gives what is wrong. */
export const SCREEN_RULES: Readonly<Record<string, (params: LinkParams) => string | null>> = {
  'create-entry': checkCreateEntryParams,
  'user-profile': ({ userId }) => (userId?.trim() ? null : 'profile userId must be nonempty'),
  'conference-room': ({ role = 'viewer' }) => (role === 'viewer' ? null : 'premiere share role must be viewer'),
  'novel-read-content': checkReaderParams,
  'novel-directory': checkReaderParams,
}

/** The reader shows either the user's own manuscript (`novelId`) or a release (`releaseId`, once called `id`). */
function checkReaderParams(params: LinkParams): string | null {
  const novelId = params.novelId?.trim()
  const releaseId = params.releaseId?.trim()
  const id = params.id?.trim()
  const release = releaseId || id
  const { shared, storyPreview, storyId, draftSequence } = params

  // Has to come first, since the checks below take '' for absent: "novelId=+&releaseId=r" would
  // otherwise pass as a plain release link.
  if ([novelId, releaseId, id].includes('')) return 'reader source id must be nonempty'
  if (releaseId && id && releaseId !== id) return 'reader release sources conflict'
  if (shared !== undefined && (shared !== '1' || !release || novelId)) {
    return 'shared reader requires a release and shared=1'
  }
  if (Boolean(novelId) === Boolean(release)) return 'reader requires exactly one manuscript or release source'
  if (novelId && params.t !== undefined) return 'release capability is not a manuscript source'

  const isPreview = [storyPreview, storyId, draftSequence].some((value) => value !== undefined)
  // One of the three preview parameters, even an empty one, demands them all.
  if (isPreview && !(novelId && storyPreview === '1' && storyId?.trim() && isSequence(draftSequence))) {
    return 'reader preview requires a manuscript, storyId and nonnegative safe draftSequence'
  }
  return null
}

/**
 * Digits alone rule out "-1" and "1e3"; 9007199254740991 is the largest number accepted.
 */
function isSequence(text = ''): boolean {
  return /^\d+$/.test(text.trim()) && Number.isSafeInteger(Number(text))
}
