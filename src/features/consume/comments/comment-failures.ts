/*
 * Turns whatever a comment request threw into a CommentFailure with a kind, a text and whether
 * trying again makes sense. Reading and posting share explainWith but have tables of their own,
 * because one code can mean two things: watch_eligibility_required is an invalid request when
 * reading and a missing right to review when posting.
 */
import { failureFacts } from '@/api/api-client-error'

export interface CommentError {
  kind: 'invalid' | 'forbidden' | 'unavailable' | 'thread_unavailable' | 'eligibility' | 'unknown' | 'network'
  /** Shown as it is. */
  message: string
  retryable: boolean
}

export interface CommentFailure {
  ok: false
  error: CommentError
  /** What the server answered. */
  status?: number
}

export const commentFailure = (kind: CommentError['kind'], message: string, retryable = false): CommentFailure => ({
  ok: false,
  error: { kind, message, retryable },
})

type Outcome = Parameters<typeof commentFailure>
/** What a code means. The first pattern that fits counts. */
type Meanings = readonly (readonly [code: RegExp, ...Outcome])[]

/**
 * Exact codes stand above the general patterns: invalid_comment_thread would also fit /invalid/.
 * The last pattern fits every code, so nothing below it would be reached.
 */
const READING: Meanings = [
  [/forbidden|unauthorized/, 'forbidden', '你还没有权限查看或发表评论'],
  [/^release_not_found$/, 'unavailable', '作品已不可用'],
  [/^invalid_comment_thread$/, 'thread_unavailable', '这条评论已不可见'],
  [/invalid|^watch_eligibility_required$/, 'invalid', '评论请求不合法'],
  [/^/, 'unknown', '评论请求未成功，请重试', true],
]

const POSTING: Meanings = [
  [/^watch_eligibility_required$/, 'eligibility', '看满5分钟才能写剧评'],
  [/forbidden|unauthorized/, 'forbidden', '请先登录再发表评论'],
  [/invalid/, 'invalid', '评论内容不合法'],
  [/^/, 'unknown', '评论发布未成功，请重试', true],
]

const explainWith =
  (meanings: Meanings) =>
  (error: unknown): CommentFailure => {
    const { serverCode, code, status } = failureFacts(error)
    // The server's own code wins over the general one. With neither, the failure counts as a
    // network error and carries no status.
    const known = serverCode ?? code
    const meaning = known === undefined ? undefined : meanings.find(([pattern]) => pattern.test(known))
    if (!meaning) return commentFailure('network', '网络异常，请稍后重试', true)
    const [, ...outcome] = meaning
    return { ...commentFailure(...outcome), status }
  }

export const readingFailure = explainWith(READING)
export const postingFailure = explainWith(POSTING)

/** For others who read comments by calls of their own. */
export const mapCommentError = (error: unknown): CommentError => readingFailure(error).error

/** Nothing of the work's comments can be shown any more. */
export const isBlocking = ({ kind }: CommentError): boolean => kind === 'forbidden' || kind === 'unavailable'
