import * as v from 'valibot'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { decodeOrNull, filledTrimmed, positiveInteger } from '@/lib/decode'

const text = v.nullish(filledTrimmed, null)
const code = positiveInteger

const isAddress = (url: string): boolean =>
  url.length <= 500 && !url.includes('#') && ['http', 'https'].includes(parseAbsoluteUrl(url)?.scheme ?? '')
const address = v.pipe(v.string(), v.check(isAddress))

const updateSchema = v.pipe(
  v.object({
    hasUpdate: v.literal(true),
    latestVersion: filledTrimmed,
    latestVersionCode: code,
    forceUpdate: v.boolean(),
    /** "wgt": new pages and scripts. "full": a new shell, too. */
    updateType: v.picklist(['wgt', 'full']),
    title: text,
    changelog: text,
    fileSize: text,
    wgtUrl: v.nullish(v.pipe(v.string(), v.trim(), address), null),
    md5: v.nullish(v.pipe(v.string(), v.trim(), v.toLowerCase(), v.regex(/^[\da-f]{32}$/)), null),
    downloadUrl: v.nullish(v.pipe(address, v.startsWith('https://')), null),
    nativeMinVersionCode: v.nullish(code, null),
    nativeMaxVersionCode: v.nullish(code, null),
  }),
  v.check(({ nativeMinVersionCode: least, nativeMaxVersionCode: most }) =>
    least === null || most === null ? least === most : least <= most,
  ),
)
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
