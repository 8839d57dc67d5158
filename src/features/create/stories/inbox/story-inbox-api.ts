/*
 * Sends the inbox's requests and turns what comes back into a StoryInboxResult, so that callers
 * branch on `ok` instead of catching. Most methods go through `ask`, which sends with the given
 * client, decodes the data and maps exceptions to failures; some then swap the message with
 * withMessage. Cover uploads take another road: they use the consumer session, and get a status
 * and a text that are read here. submitStoryForReview stands outside this scheme and rejects when
 * its request does.
 */
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import type { ApiRequestOptions, RequestClient } from '@/api/request-client'
import { uploadInSession } from '@/api/uploads/send-in-session'
import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { withQuery } from '@/lib/query'
import { randomHex } from '@/platform/random'
import { COVER_QUOTE_TIMEOUT_MS } from '../../publishing/covers/cover-failures'
import { mapCoverGenerationFailure } from '../../publishing/covers/map-cover-generation-failure'
import { novelPath } from '../../publishing/novel-editor/novel-record'
import { draftSequenceBody } from '../draft-requests'
import { decodeCoverCandidate, decodeCreationTask, decodeInboxPage, decodeStoryConfirmation } from './inbox-decode'
import { storyInboxFailure, unreadable, type StoryInboxFailure, type StoryInboxResult } from './inbox-failure'
import type { CoverCandidate, CreationTask, StoryConfirmation, StoryInboxSnapshot } from './story-inbox-records'

/** A write that can be repeated: the same key takes effect once. A blank key becomes a new one. */
interface KeyedWrite {
  assetId: string
  /**
   * To repeat a write, pass the key of the first attempt again. Without one, each call makes a new
   * key and counts as a new write.
   */
  idempotencyKey?: string
}

export interface ConfirmOrder extends KeyedWrite {
  expectedDraftSequence: number
}

interface InfoWrite extends KeyedWrite {
  /** The revision of the story's details that the write starts from. */
  expectedRevision: number
}

export interface SaveInfoOrder extends InfoWrite {
  /**
   * These go into the request body side by side with expectedRevision, not nested under a name of
   * their own.
   */
  values: {
    title: string
    authorName: string
    tags: readonly string[]
    intro: string
    coverCandidateId?: string
  }
}

export interface GenerateCandidateOrder extends InfoWrite {
  /**
   * Sent along with the revision and key headers, which win if a name is the same.
   */
  billingHeaders: Readonly<Record<string, string>>
}

export interface UploadCandidateOrder extends InfoWrite {
  filePath: string
}

export type StoryInboxApi = ReturnType<typeof createStoryInboxApi>

const UNAVAILABLE = '故事状态暂不可用'
/**
 * Encoding keeps an id within its segment of the path: "a/b" becomes "a%2Fb".
 */
const taskPath = (id: string): string => `/api/v1/creation/creation-tasks/${encodeURIComponent(id)}`
/** One of a kind, for a request that may be sent again. */
export const newStoryRequestKey = (purpose: string): string => `${purpose}-${randomHex(24)}`

/**
 * " k1 " is sent as "k1". The `||` matters: a blank key trims to an empty string, which `??` would
 * let through.
 */
const keyHeader = ({ idempotencyKey }: KeyedWrite, purpose: string) => ({
  'Idempotency-Key': idempotencyKey?.trim() || newStoryRequestKey(purpose),
})

/** The stories of the signed-in person, and the tasks that write them. Nothing here throws or repeats itself. */
export function createStoryInboxApi(client: Pick<RequestClient, 'request'> = getConsumerApiClient()) {
  // Takes the body as an object and sends it as JSON text; without a body, none is sent.
  async function ask<T>(
    path: string,
    decode: (answer: unknown) => StoryInboxResult<T>,
    { body, ...options }: Omit<ApiRequestOptions, 'body'> & { body?: object } = {},
  ): Promise<StoryInboxResult<T>> {
    try {
      // The `await` and the decoding both stand inside the `try`, so a rejected request and a
      // decoder that throws end as a failure alike.
      return decode((await client.request(path, { ...options, body: body && JSON.stringify(body) })).data)
    } catch (error) {
      return storyInboxFailure(error, UNAVAILABLE)
    }
  }

  /** The story with this id, read or changed. */
  const askForStory = (assetId: string, part: string, order?: Parameters<typeof ask>[2]) =>
    ask(`${novelPath(assetId)}/${part}`, (answer) => decodeStoryConfirmation(answer, assetId), order)

  return {
    getInbox: ({ limit = 20, cursor }: { limit?: number; cursor?: string | null } = {}): Promise<
      StoryInboxResult<StoryInboxSnapshot>
    > => ask(withQuery('/api/v1/creation/story-inbox', { limit, cursor }), decodeInboxPage),

    async readCreationTask(creationTaskId: string): Promise<StoryInboxResult<CreationTask>> {
      // A blank id would ask for a path that names no task, so it is answered here without a
      // request.
      if (!creationTaskId.trim()) return unreadable('创作任务标识无效')
      return ask(taskPath(creationTaskId), decodeCreationTask)
    },

    /** The same request id takes effect once. */
    async resumeCreationTask(
      creationTaskId: string,
      expectedRevision: number,
      requestId: string,
    ): Promise<StoryInboxResult<CreationTask>> {
      // The request id travels in the body; this call sends no Idempotency-Key header. A repeat
      // has to bring the same id and revision.
      const body = { expectedRevision, requestId }
      const result = await ask(`${taskPath(creationTaskId)}/resume`, decodeCreationTask, { method: 'POST', body })
      // A failure without a code looks up the empty string, finds nothing and keeps its message.
      return withMessage(result, ({ code = '' }) => RESUME_MESSAGES[code])
    },

    async getConfirmation(assetId: string): Promise<StoryInboxResult<StoryConfirmation>> {
      if (!assetId.trim()) return { ok: false, kind: 'unknown', code: 'asset_not_found', message: '故事标识无效' }
      return askForStory(assetId, 'confirmation')
    },

    /** Adopts a draft. */
    confirm: (order: ConfirmOrder): Promise<StoryInboxResult<StoryConfirmation>> =>
      askForStory(order.assetId, 'confirmation', {
        method: 'POST',
        headers: keyHeader(order, 'story-confirm'),
        body: draftSequenceBody(order.expectedDraftSequence),
      }),

    // The starting revision goes into the body here, while the two cover writes send it as a
    // header.
    saveInfo: (order: SaveInfoOrder): Promise<StoryInboxResult<StoryConfirmation>> =>
      askForStory(order.assetId, 'story-info', {
        method: 'PATCH',
        headers: keyHeader(order, 'story-info'),
        body: { ...order.values, expectedRevision: order.expectedRevision },
      }),

    async generateCandidate(order: GenerateCandidateOrder): Promise<StoryInboxResult<CoverCandidate>> {
      const result = await ask(
        `${novelPath(order.assetId)}/story-info/cover-candidates:generate`,
        decodeCoverCandidate,
        {
          method: 'POST',
          headers: { ...order.billingHeaders, ...revisionHeader(order), ...keyHeader(order, 'story-cover') },
          timeoutMs: COVER_QUOTE_TIMEOUT_MS,
        },
      )
      // The new text is chosen from code and status alone; the rest of the failure stays as it
      // was.
      return withMessage(result, ({ code, status }) => mapCoverGenerationFailure({ code, status }).message)
    },

    uploadCandidate,
  }
}

const RESUME_MESSAGES: Readonly<Record<string, string | undefined>> = {
  insufficient_available: '积分不足，补充积分后再继续',
  creation_resume_quote_changed: '写作报价已变化，请重新确认后继续',
}

function withMessage<T>(
  result: StoryInboxResult<T>,
  messageOf: (failure: StoryInboxFailure) => string | undefined,
): StoryInboxResult<T> {
  // Success passes through untouched. In a failure just the message changes, so kind, code and
  // outcomeUnknown still tell the caller what to do.
  return result.ok ? result : { ...result, message: messageOf(result) ?? result.message }
}

const revisionHeader = ({ expectedRevision }: InfoWrite) => ({ 'X-Story-Info-Revision': String(expectedRevision) })

/**
 * Checks the session first, then the path, and sends only when both are there. It doesn't use the
 * client given to createStoryInboxApi.
 */
async function uploadCandidate(order: UploadCandidateOrder): Promise<StoryInboxResult<CoverCandidate>> {
  if (!getConsumerSession().getAccessToken()) return refused('unauthenticated', '请先登录后上传封面', 'unauthenticated')
  if (!order.filePath.trim()) return refused('file_invalid', '未选择封面图片')
  try {
    const { status, body } = await uploadInSession({
      path: `${novelPath(order.assetId)}/story-info/cover-candidates/upload`,
      headers: { ...revisionHeader(order), ...keyHeader(order, 'story-cover-upload') },
      filePath: order.filePath,
      name: 'file',
    })
    return readUploadAnswer(status, body)
  } catch {
    // Without a status nobody knows whether the server has taken the file, so the outcome is
    // marked as unknown.
    return { ...refused('network', '候选封面上传失败，请检查网络'), outcomeUnknown: true }
  }
}

const refused = (code: string, message: string, kind: StoryInboxFailure['kind'] = 'unknown'): StoryInboxFailure => ({
  ok: false,
  kind,
  code,
  message,
})

function readUploadAnswer(status: number, body: string): StoryInboxResult<CoverCandidate> {
  // An empty body counts as an empty object, so a 409 without text is still judged by its status.
  const answer = parseJson(body || '{}')
  if (answer === undefined) return unreadable('候选封面结果无效')
  // The decoder gets the whole answer: { data: { mediaId: 'm1', metadataRevision: 3 } } gives the
  // candidateMediaId "m1".
  if (status >= 200 && status <= 299) return decodeCoverCandidate(answer)
  const error = isObjectRecord(answer) && isObjectRecord(answer.error) ? answer.error : {}
  // The status comes last, so the one of the response wins over a field of that name in the error.
  // A 409 with the code version_conflict becomes { code: 'version_conflict', status: 409 }.
  return storyInboxFailure({ ...error, status }, '候选封面上传失败')
}

/** Throws what the client throws. */
export async function submitStoryForReview(assetId: string, expectedDraftSequence: number): Promise<void> {
  const body = JSON.stringify(draftSequenceBody(expectedDraftSequence))
  await getConsumerApiClient().request(`${novelPath(assetId)}/submit`, { method: 'POST', body })
}
