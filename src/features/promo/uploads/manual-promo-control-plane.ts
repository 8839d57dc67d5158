/*
 * Turns the steps of a manual upload into requests and checks each reply before a caller may build
 * on it. Requests go through `ask`, except for `discardPromo`, which comes ready-made from its own
 * module. Replies about a session pass through `askSession`, which decodes them or throws with a
 * message for that operation. Nothing is kept between calls, so the caller has to carry the asset
 * id, session id and revision from one step to the next. Creating a promo and binding its final
 * cut also tell the work lists to refresh.
 */
import { refuseCall } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { discardPromo } from './delete-promo-video'
import type { ConfirmedUploadPart } from './upload-record'
import {
  decodeManualPromoUploadSession,
  decodeRenewedGrants,
  type ManualPromoUploadSession,
  type UploadPartGrant,
} from './upload-session'

export interface ManualUploadDeclaration {
  filename: string
  sizeBytes: number
  mimeType: string
  sha256: string
  partSizeBytes: number
  contentSource: 'ai' | 'non_ai'
  expectedRevision: number
}

export interface FinalCutBinding {
  uploadSessionId: string
  mediaId: string
  mediaGeneration: number
  expectedRevision: number
}

/** What the server does for a final cut that its author uploads. Every operation throws. */
export type ManualPromoControlPlane = ReturnType<typeof createManualPromoControlPlane>

const PROMOS = '/api/v1/promo-videos'
const SESSIONS = '/api/v1/upload-sessions'
const pathOf = (...steps: string[]): string => steps.join('/')
/**
 * The return type `never` lets this stand after `??` or in a conditional without widening the type
 * of the result.
 */
const refuse = (message: string): never => {
  throw refuseCall('unknown_error', message)
}

/**
 * Without a body the request goes out with no options. 'nothing' makes it a POST that carries no
 * body, and an object makes it a POST with JSON.
 */
async function ask(path: string, body?: object | 'nothing'): Promise<Record<string, unknown>> {
  const sent = body === undefined ? {} : { method: 'POST', ...(body !== 'nothing' && { body: JSON.stringify(body) }) }
  const { data } = await getConsumerApiClient().request(path, sent)
  // A reply that is no object becomes an empty one, so that the callers' own checks refuse it with
  // their message instead of failing on a property read.
  return isObjectRecord(data) ? data : {}
}

export function createManualPromoControlPlane() {
  async function askSession(message: string, path: string, body?: object | 'nothing') {
    return decodeManualPromoUploadSession(await ask(path, body)) ?? refuse(message)
  }
  // Ids are encoded so that each stays one step of the path: 'a/b' becomes 'a%2Fb'.
  const sessionPath = (sessionId: string, ...steps: string[]): string =>
    pathOf(SESSIONS, encodeURIComponent(sessionId), ...steps)
  const promoPath = (assetId: string, step: string): string => pathOf(PROMOS, encodeURIComponent(assetId), step)

  return {
    async getCurrentOwnerId(): Promise<string> {
      const { userId } = await ask('/api/v1/auth/me')
      return isFilled(userId) ? userId : refuse('当前账号不可用')
    },

    async createManualPromo(novelVersionId: string, parameters: Readonly<Record<string, unknown>>) {
      // The declaration is 'yes' for `starring` equal to 'ai' alone. Another value, or none, is
      // declared as 'no'.
      const { assetId, renderRevision } = await ask(PROMOS, {
        novelVersionId,
        parameters,
        metadata: { visibility: 'public_candidate' },
        source: {
          kind: 'manual_upload',
          refId: novelVersionId,
          declaredAiUsage: parameters.starring === 'ai' ? 'yes' : 'no',
        },
      })
      if (!isFilled(assetId)) return refuse('创建手动宣发草稿失败')
      notifyWorkListsChanged('promos')
      // A draft without a numeric revision counts as revision 0, while one without an id has
      // already been refused.
      return { assetId, renderRevision: typeof renderRevision === 'number' ? renderRevision : 0 }
    },

    createUploadSession: (assetId: string, declaration: ManualUploadDeclaration): Promise<ManualPromoUploadSession> =>
      askSession('创建宣发成片上传会话失败', promoPath(assetId, 'final-cut-upload-sessions'), declaration),

    getSession: (id: string): Promise<ManualPromoUploadSession> => askSession('读取上传会话失败', sessionPath(id)),

    retryContentMarking: (id: string): Promise<ManualPromoUploadSession> =>
      askSession('重试内容标识失败', sessionPath(id, 'retry-content-marking'), 'nothing'),

    async renewParts(id: string, missingPartNumbers: readonly number[]): Promise<UploadPartGrant[]> {
      return (
        decodeRenewedGrants(await ask(sessionPath(id, 'renew'), { missingPartNumbers })) ?? refuse('续签分片地址失败')
      )
    },

    confirmPart: (id: string, part: ConfirmedUploadPart): Promise<ManualPromoUploadSession> =>
      askSession('确认分片失败', sessionPath(id, 'parts'), part),

    finalizeSession: (id: string, parts: readonly ConfirmedUploadPart[]): Promise<ManualPromoUploadSession> =>
      askSession('完成上传会话失败', sessionPath(id, 'finalize'), { parts }),

    // The reply isn't looked at, so an abort counts as done unless the request itself throws.
    async abortSession(id: string): Promise<void> {
      await ask(sessionPath(id, 'abort'), 'nothing')
    },

    discardPromo,

    async confirmManualFinalCut(assetId: string, binding: FinalCutBinding): Promise<void> {
      const reply = await ask(promoPath(assetId, 'manual-final-cut'), binding)
      // An answer alone is no proof of the binding: it must name an asset and say 'confirmed'.
      // `refuse` throws, so the lists aren't told about a binding that failed.
      if (!isFilled(reply.assetId) || reply.finalCutState !== 'confirmed') refuse('宣发成片绑定未确认')
      notifyWorkListsChanged('promos')
    },
  }
}
