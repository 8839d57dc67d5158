import * as v from 'valibot'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import {
  decodeOrNull,
  filledTrimmed,
  flagOrFalse,
  lenientOrNull,
  positiveInteger,
  trimmedOrNull,
  wordOr,
} from '@/lib/decode'

const code = positiveInteger

const isAddress = (url: string): boolean =>
  url.length <= 500 && !url.includes('#') && ['http', 'https'].includes(parseAbsoluteUrl(url)?.scheme ?? '')
const address = v.pipe(v.string(), v.check(isAddress))

/** An offer stands, however new its form is. What proves a package counts as missing when it can't be read. */
const updateSchema = v.object({
  hasUpdate: v.literal(true),
  latestVersion: filledTrimmed,
  latestVersionCode: code,
  forceUpdate: flagOrFalse,
  /** "wgt": new pages and scripts. "full": a new shell, too, as for whatever is new. */
  updateType: wordOr(['wgt', 'full'], 'full'),
  title: trimmedOrNull,
  changelog: trimmedOrNull,
  fileSize: trimmedOrNull,
  wgtUrl: lenientOrNull(v.pipe(v.string(), v.trim(), address)),
  md5: lenientOrNull(v.pipe(v.string(), v.trim(), v.toLowerCase(), v.regex(/^[\da-f]{32}$/))),
  downloadUrl: lenientOrNull(v.pipe(address, v.startsWith('https://'))),
  nativeMinVersionCode: lenientOrNull(code),
  nativeMaxVersionCode: lenientOrNull(code),
})
const replySchema = v.object({ data: v.union([v.object({ hasUpdate: v.literal(false) }), updateSchema]) })

export type AvailableUpdate = Readonly<v.InferOutput<typeof updateSchema>>
export type CheckUpdateReply = { hasUpdate: false } | AvailableUpdate

export const decodeCheckUpdateReply = (body: unknown): CheckUpdateReply | null =>
  decodeOrNull(replySchema, body)?.data ?? null

export type AppUpdatePlan =
  | { kind: 'none' }
  | { kind: 'incompatible' }
  | { kind: 'full_unsupported' }
  | { kind: 'wgt'; url: string; md5: string }
  | { kind: 'full'; url: string }

/** Pages and scripts are only laid over a shell that they were made for, and only with the digest to prove them. */
export function chooseUpdatePlan(reply: CheckUpdateReply, resourceCode: number, nativeCode: number): AppUpdatePlan {
  if (!reply.hasUpdate || reply.latestVersionCode <= resourceCode) return { kind: 'none' }
  const { updateType, wgtUrl, md5, downloadUrl, nativeMinVersionCode: least, nativeMaxVersionCode: most } = reply
  if (updateType === 'full') return downloadUrl ? { kind: 'full', url: downloadUrl } : { kind: 'full_unsupported' }
  if (!wgtUrl) return { kind: 'full_unsupported' }
  const isMadeForShell = least !== null && most !== null && least <= nativeCode && nativeCode <= most
  return md5 && isMadeForShell && wgtUrl.startsWith('https://')
    ? { kind: 'wgt', url: wgtUrl, md5 }
    : { kind: 'incompatible' }
}
