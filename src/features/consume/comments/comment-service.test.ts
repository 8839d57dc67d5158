/*
 * Checks listComments and postComment against a scripted server: what they put into a request,
 * which inputs stop them before one is made, and how they read the answer. Reading goes through
 * `read`, which also hands back the recorded calls, while posting is called directly. Failures are
 * compared by their message, as that is what tells one fault from another.
 */
import { expect, it } from 'vitest'
import { commentsPage, openCommentServer, sampleComment, type CommentReply } from '../../../../tests/support/comments'
import { listComments, postComment, type ListCommentsOptions, type NewComment } from './comment-service'

/**
 * The spaces around the id are there so that the recorded query can show it trimmed. `message` is
 * empty when the page was accepted.
 */
const read = async (reply: CommentReply, options?: ListCommentsOptions) => {
  const { calls } = openCommentServer(() => reply)
  const answer = await listComments(' r1 ', options)
  return { answer, calls, message: answer.ok ? '' : answer.error.message }
}

const comment = sampleComment('c1')
/**
 * Leaves the key out altogether instead of setting it to null, for the case of a comment without a
 * rating.
 */
const { rating: _rating, ...unrated } = comment

// One bad comment spoils the page even beside a good one. Each row has a single fault, since only
// the first one found is reported.
it.each<[string, CommentReply, string]>([
  ['is no page', { data: [] }, '评论数据格式不合法'],
  ['has no cursor', commentsPage([comment], { nextCursor: undefined }), '评论分页元数据不合法'],
  ['has an endless cursor', commentsPage([comment], { nextCursor: 'x'.repeat(513) }), '评论分页元数据不合法'],
  ['counts below zero', commentsPage([comment], { total: -1 }), '评论分页元数据不合法'],
  ['counts no ratings', commentsPage([], { reviewStats: { reviewCount: 1 } }), '剧评统计数据不合法'],
  [
    'rates above five',
    commentsPage([], { reviewStats: { reviewCount: 1, ratingCount: 1, averageRating: 5.5 } }),
    '剧评统计数据不合法',
  ],
  ['tells who reads', commentsPage([comment, { ...sampleComment('c2'), userId: null }]), '评论数据不完整'],
  ['has a comment twice', commentsPage([comment, comment]), '评论数据不完整'],
  ['has no rating', commentsPage([unrated]), '评论数据不完整'],
  ['has half a star', commentsPage([{ ...comment, rating: 4.5 }]), '评论数据不完整'],
])('refuses a whole page that %s', async (_fault, reply, message) => {
  // Not retryable: a page of the wrong shape is refused as invalid, unlike a request that failed
  // on its way.
  expect((await read(reply)).answer).toEqual({ ok: false, error: { kind: 'invalid', message, retryable: false } })
})

// Counts may come as text, so '12' and '3' become numbers. A blank parent becomes null, 'yes' is
// no boolean and becomes false, and the avatar and the friend mark are dropped here although both
// were sent.
it('forgives a comment what it can do without', async () => {
  const nameless = {
    authorAvatarUrl: 'https://a.test/a.png',
    isFriend: true,
    isOwn: 'yes',
    replyCount: '3',
    parentId: ' ',
  }
  const { answer, calls } = await read(
    commentsPage([{ ...comment, ...nameless }], { total: '12', nextCursor: ' next ' }),
    {
      kind: 'basic',
      rootOnly: true,
      cursor: null,
    },
  )
  expect(answer.ok && answer.data).toMatchObject({
    total: 12,
    nextCursor: 'next',
    reviewStats: null,
    items: [
      { authorUserId: null, authorAvatarUrl: null, isFriend: false, isOwn: false, replyCount: 3, parentId: null },
    ],
  })
  // The null cursor is left out of the query, and the limit of 20 is sent although nobody gave
  // one.
  expect(calls[0]?.query).toEqual({ release_id: 'r1', limit: '20', kind: 'basic', root_only: 'true' })
})

// One above the highest limit of 100, and a cursor of nothing but a space. The empty list of calls
// shows that the check comes before the request.
it.each<[ListCommentsOptions, string]>([
  [{ limit: 101 }, '评论分页大小不合法'],
  [{ cursor: ' ' }, '评论游标不合法'],
])('asks nothing with %j', async (options, expected) => {
  const { message, calls } = await read('lost', options)
  expect([message, calls]).toEqual([expected, []])
})

it.each([
  ['forbidden', '你还没有权限查看或发表评论', '请先登录再发表评论'],
  ['release_not_found', '作品已不可用', '评论发布未成功，请重试'],
  ['invalid_comment_thread', '这条评论已不可见', '评论内容不合法'],
  ['watch_eligibility_required', '评论请求不合法', '看满5分钟才能写剧评'],
  ['overloaded', '评论请求未成功，请重试', '评论发布未成功，请重试'],
])('says what "%s" means for a reader and for a writer', async (error, forReader, forWriter) => {
  // The same code goes through both calls, because its meaning depends on what was tried: a
  // missing right to watch long enough matters to a writer and is just a bad request for a reader.
  expect((await read({ error })).message).toBe(forReader)
  expect(await postComment({ releaseId: 'r1', body: '好', kind: 'basic' })).toMatchObject({
    error: { message: forWriter },
  })
})

/**
 * Valid as it stands, with spaces to trim. The refusals below change one field each, so that the
 * fault lies in that field or in how it fits the others.
 */
const newComment: NewComment = { releaseId: ' r1 ', body: ' 好看 ', kind: 'drama_review', rating: 5, parentId: ' c1 ' }

it('sends a comment trimmed, and believes only a full receipt', async () => {
  const server = openCommentServer(() => ({ data: { commentId: 'c9', state: 'visible', rating: 5 } }))
  expect(await postComment(newComment)).toEqual({ ok: true, commentId: 'c9', state: 'visible', rating: 5 })
  expect(server.calls[0]?.body).toEqual({
    release_id: 'r1',
    body: '好看',
    kind: 'drama_review',
    rating: 5,
    parent_id: 'c1',
  })
  // Without a `state` the receipt is not believed, even though it names an id. It is retryable,
  // since the comment may have been stored.
  server.answer = () => ({ data: { commentId: 'c9' } })
  expect(await postComment(newComment)).toMatchObject({ error: { message: '评论结果缺少服务端确认', retryable: true } })
})

// The last row keeps the rating of 5 and changes only the kind, so both fields are valid alone and
// fail together. The 501 characters are still too many once the leading space is trimmed.
it.each<[Partial<NewComment>, string]>([
  [{ releaseId: ' ' }, '缺少作品标识'],
  [{ body: '  ' }, '评论内容不能为空'],
  [{ body: ` ${'好'.repeat(501)}` }, '评论内容过长'],
  [{ parentId: ' ' }, '缺少回复评论标识'],
  [{ rating: 0 }, '评分必须是 1 到 5 的整数'],
  [{ kind: 'basic' }, '普通评论不能携带评分'],
])('sends nothing with %j', async (changes, message) => {
  const { calls } = openCommentServer(() => 'lost')
  expect(await postComment({ ...newComment, ...changes })).toEqual({
    ok: false,
    error: { kind: 'invalid', message, retryable: false },
  })
  expect(calls).toEqual([])
})
