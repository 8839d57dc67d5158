import type { accountReplySchema, profileReplySchema } from '@/features/account/profile-decode'
import { describeCard } from './catalogue/cards'
import { ownerIdOf, works } from './catalogue/works'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Routes } from './router'

export const accountRoutes: Routes = {
  'GET /api/v1/auth/me': signedIn(({ account }) =>
    success<Reply<typeof accountReplySchema>>({
      userId: account.userId,
      publicUserId: account.publicUserId,
      defaultNickname: account.name,
      isCreator: account.isCreator,
      phoneMasked: account.phone.replace(/^(\d{3})\d{4}/, '$1****'),
      passwordConfigured: account.hasPassword,
    }),
  ),

  'GET /api/v1/profiles/:userId': ({ world, params }) => {
    const account = world.accounts.get(params.userId ?? '')
    if (!account) throw new Refusal(404, 'not_found')
    const { name, phone: _phone, hasPassword: _hasPassword, ...profile } = account
    const releases = works
      .filter((work) => ownerIdOf(work) === account.userId)
      .map((work) => ({ publicContentCard: describeCard(world, work), publishedAt: work.publishedAt }))
    const reply: Reply<typeof profileReplySchema> = { ...profile, displayName: name }
    return success({ ...reply, releases })
  },
}
