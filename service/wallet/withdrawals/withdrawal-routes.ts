/*
 * Shows people what they earned and takes their withdrawals. Each wish that passes the schema is
 * kept under its clientRequestId, refused or not, so a phone that lost the answer can send it
 * again or ask the requests route and learn the same outcome. Refused wishes are left out of the
 * list and can't be fetched by withdrawalId, while the requests route still tells of them.
 */
import * as v from 'valibot'
import { checked } from '../../promo/checked'
import { Refusal, success } from '../../replies'
import { signedIn, type Routes } from '../../router'
import { fundsScopeOf } from '../finance'
import { listAdvertising, listAllocations } from './earnings'
import { availableMinor, describeWithdrawal, findRequest, ownWithdrawals, withdraw } from './withdrawals'

/**
 * Zero and negative amounts pass here if they are safe integers; refuse turns them down later with
 * invalid_amount.
 */
const wishSchema = v.object({
  clientRequestId: v.pipe(v.string(), v.regex(/^[\w-]{16,96}$/)),
  expectedFundsScope: v.picklist(['real', 'sandbox']),
  amountMinor: v.pipe(v.number(), v.safeInteger()),
  destinationType: v.picklist(['wechat', 'alipay']),
  destinationToken: v.literal('consumer-bound-internal-intent'),
})

const ALL = '/api/v1/withdrawals'

export const withdrawalRoutes: Routes = {
  'GET /api/v1/earnings': signedIn(({ account }) => success({ items: listAllocations(account.userId) })),
  'GET /api/v1/earnings/advertising': signedIn(({ account }) => success({ items: listAdvertising(account.userId) })),
  [`GET ${ALL}`]: signedIn(({ world, account: { userId } }) => {
    const items = ownWithdrawals(world, userId).filter(({ refusal }) => !refusal)
    return success({ availableMinor: availableMinor(world, userId), items: items.map(describeWithdrawal) })
  }),
  [`POST ${ALL}`]: signedIn(({ world, account, body }) => {
    const one = withdraw(world, account.userId, checked(wishSchema, body))
    // The withdrawal is already kept when this throws, so the same clientRequestId gets the same
    // 422 again.
    if (one.refusal) throw new Refusal(422, one.refusal, '提现申请未被受理')
    return success(describeWithdrawal(one))
  }),
  [`GET ${ALL}/request-capability`]: signedIn(({ world }) =>
    success({ receiptVersion: 1, fundsScope: fundsScopeOf(world.finance) }),
  ),
  [`GET ${ALL}/requests/:requestId`]: signedIn(({ world, account, params, url }) => {
    const clientRequestId = decodeURIComponent(params.requestId ?? '')
    // Null when the parameter is missing, which equals no kept scope and so ends in the 404 below.
    const fundsScope = url.searchParams.get('funds_scope')
    const one = findRequest(world, account.userId, clientRequestId)
    // Under the funds that it was meant for, also if others count by now.
    if (one?.expectedFundsScope !== fundsScope) throw new Refusal(404, 'withdrawal_request_not_found', '没有这笔申请')
    // Here a refusal is the answer to the question, so it comes as a success with status rejected,
    // not as a 422.
    return success({
      clientRequestId,
      fundsScope,
      ...(one.refusal
        ? { status: 'rejected', errorCode: one.refusal }
        : { status: 'confirmed', withdrawal: describeWithdrawal(one) }),
    })
  }),
  [`GET ${ALL}/:withdrawalId`]: signedIn(({ world, account, params }) => {
    const own = ownWithdrawals(world, account.userId).filter(({ refusal }) => !refusal)
    const one = own.find(({ withdrawalId }) => withdrawalId === decodeURIComponent(params.withdrawalId ?? ''))
    if (!one) throw new Refusal(404, 'withdrawal_not_found', '提现记录不存在')
    return success(describeWithdrawal(one))
  }),
}
