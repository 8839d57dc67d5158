/*
 * Turns an unknown value into a checked public card. decodePublicContentCard first makes sure that
 * the required keys are there, then reads the fields through small helpers that throw on the first
 * broken rule, while a few optional fields fall back to a default. decodeContentCardState wraps it
 * for a story that may be missing and turns a throw into the state "error", so its callers need no
 * catch for a bad card.
 */
import { isHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { isMissing, isWholeNumber, type RawRecord } from './field-checks'

/** The public face of a release. */
export interface PublicContentCard {
  releaseId: string
  /** "drama", "novel" or "promo_video". */
  contentKind: string
  title: string
  /**
   * May be '', whereas the title may not.
   */
  subtitle: string
  /**
   * null or any string, '' included, while coverMediaId must hold text when it is there.
   */
  coverUrl: string | null
  coverMediaId: string | null
  /**
   * '' when the server sends no source or one that is not known here.
   */
  coverSource: 'ai' | 'upload' | ''
  ownerUserId: string
  ownerDisplayName: string
  /** Missing where the server tells nothing about it. */
  ownerAvatarUrl?: string | null
  /** "public" or "private". */
  accessPolicy: string
  /** "published" or "delisted". */
  lifecycle: string
  tags: string[]
  /** "available", "private", "deleted" or "unavailable". */
  availability: string
  /**
   * Present only as true. Anything else the server sends leaves the key out.
   */
  showAiLabel?: true
  filingNumber: string | null
}

export class PublicContentCardDecodeError extends Error {
  override readonly name = 'PublicContentCardDecodeError'
}

/**
 * These keys must be present, whatever they hold: coverUrl may be null, but a card without the key
 * is refused. Their order decides which one is named when several are missing.
 */
const REQUIRED_KEYS = [
  'releaseId',
  'contentKind',
  'title',
  'subtitle',
  'coverUrl',
  'ownerUserId',
  'ownerDisplayName',
  'accessPolicy',
  'lifecycle',
  'tags',
  'availability',
] as const

/**
 * ownerAvatarOf drops the picture only on an exact match, so this must stay equal to the id that
 * the server sends for a hidden owner.
 */
const ANONYMOUS_OWNER = 'anon:owner'

/**
 * Throws PublicContentCardDecodeError for a card that cannot be used. contentKind, accessPolicy,
 * lifecycle and availability are taken as any filled text and not held against the known values,
 * so code that reads them must cope with others.
 */
export function decodePublicContentCard(value: unknown): PublicContentCard {
  if (!isObjectRecord(value)) throw new PublicContentCardDecodeError('publicContentCard must be an object')
  // This asks for the key and not for its value, so a null gets past here and is judged by the
  // reader of its field.
  const missing = REQUIRED_KEYS.find((key) => !(key in value))
  if (missing) throw new PublicContentCardDecodeError(`missing field: ${missing}`)
  // Object literals read their fields in order, so the first broken rule is the one that is told.
  return {
    releaseId: readCardText(value, 'releaseId'),
    contentKind: readCardText(value, 'contentKind'),
    title: readCardText(value, 'title'),
    subtitle: readCardText(value, 'subtitle', true),
    ownerUserId: readCardText(value, 'ownerUserId'),
    ownerDisplayName: readCardText(value, 'ownerDisplayName'),
    accessPolicy: readCardText(value, 'accessPolicy'),
    lifecycle: readCardText(value, 'lifecycle'),
    availability: readCardText(value, 'availability'),
    coverUrl: readCardTextOrNull(value, 'coverUrl', (text) => typeof text === 'string'),
    coverMediaId: readCardTextOrNull(value, 'coverMediaId', isFilled),
    tags: readTags(value.tags),
    filingNumber: readCardTextOrNull(value, 'filingNumber', (text) => typeof text === 'string'),
    coverSource: value.coverSource === 'ai' || value.coverSource === 'upload' ? value.coverSource : '',
    ...('ownerAvatarUrl' in value && { ownerAvatarUrl: ownerAvatarOf(value) }),
    ...(value.showAiLabel === true && { showAiLabel: true }),
  }
}

/**
 * mayBeEmpty lets '' through, but still no null and no number.
 */
function readCardText(raw: RawRecord, key: string, mayBeEmpty = false): string {
  const value = raw[key]
  if (isFilled(value) || (mayBeEmpty && typeof value === 'string')) return value
  throw new PublicContentCardDecodeError(`${key} must be a valid string`)
}

/**
 * A missing value gives null, a wrong one throws. isRight is the rule of the single field: '' will
 * do for coverUrl but not for coverMediaId.
 */
function readCardTextOrNull(raw: RawRecord, key: string, isRight: (value: unknown) => boolean): string | null {
  const value = raw[key]
  if (isMissing(value)) return null
  if (typeof value === 'string' && isRight(value)) return value
  throw new PublicContentCardDecodeError(`${key} must be a string or null`)
}

/**
 * An empty list and empty texts pass. The copy keeps the card from sharing its array with the raw
 * reply.
 */
function readTags(value: unknown): string[] {
  if (Array.isArray(value) && value.every((tag) => typeof tag === 'string')) return [...value]
  throw new PublicContentCardDecodeError('tags must be a string array')
}

/** A hidden owner has no picture, also if the server has sent one. */
function ownerAvatarOf({ ownerUserId, ownerAvatarUrl }: RawRecord): string | null {
  // An address that is not HTTP(S), such as 'lin.png', gives null instead of a throw, because the
  // card can be shown without a picture.
  return ownerUserId !== ANONYMOUS_OWNER && isHttpUrl(ownerAvatarUrl) ? ownerAvatarUrl : null
}

/**
 * Also false without a card, and for an availability that is not known here.
 */
export function isContentCardAvailable(card: PublicContentCard | null | undefined): boolean {
  return card?.availability === 'available'
}

/** The card of a story that may be missing, such as the one that a drama was made from. */
export type ContentCardState =
  | { state: 'ready'; card: PublicContentCard; chapterCount: number | null }
  | { state: 'unpublished' | 'unavailable' | 'unbound' | 'error' }

/**
 * A reason other than "unpublished" counts as "unavailable", and an unknown state as "error".
 */
export function decodeContentCardState(value: unknown): ContentCardState {
  if (!isObjectRecord(value)) return { state: 'error' }
  if (value.state === 'unavailable') return { state: value.reason === 'unpublished' ? 'unpublished' : 'unavailable' }
  if (value.state === 'unbound') return { state: 'unbound' }
  if (value.state !== 'ready') return { state: 'error' }
  try {
    const card = decodePublicContentCard(value.card)
    // The server's "ready" is not enough: a valid card of a drama, or a novel that has been
    // deleted, ends as "error" too.
    if (card.contentKind !== 'novel' || !isContentCardAvailable(card)) return { state: 'error' }
    // A missing or malformed count costs only the count, which becomes null, and not the card.
    return { state: 'ready', card, chapterCount: isWholeNumber(value.chapterCount, 0) ? value.chapterCount : null }
  } catch {
    return { state: 'error' }
  }
}
