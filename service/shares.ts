/*
 * Takes reports that a signed-in user shared a release, checks the body with a schema and
 * remembers the share in the world, answering with an empty success.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { requireWork } from './catalogue/works'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'

const actionSchema = v.object({
  actionId: nonEmpty,
  channel: v.picklist(['wechat_chat', 'wechat_moments', 'system', 'direct_message', 'copy_link']),
})

export const shareRoutes: Routes = {
  /** The same share may be told twice; it counts once. */
  'POST /api/v1/releases/:releaseId/story-share-actions': signedIn(({ world, params, body }) => {
    const { releaseId } = requireWork(world, params.releaseId)
    const action = v.safeParse(actionSchema, body)
    if (!action.success) throw new Refusal(400, 'validation_error', action.issues[0].message)
    // Both ids make the key, so one action id told for two releases gives two entries.
    world.shares.add(`${action.output.actionId} ${releaseId}`)
    return success({})
  }),
}
