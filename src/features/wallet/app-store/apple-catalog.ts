/*
 * Joins the point packages the server offers with the prices the phone's App Store reports. The
 * buyer is captured first and asserted around each wait, so that a catalog isn't used for somebody
 * else. Packages keep the server's order, and their price label comes from the store. Failures
 * that are recognised here become an AppleStoreError with a message for the user.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { nonEmpty, readableEntries } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import type { AppStoreProduct } from '@/platform/shell'
import type { PointPackage } from '../points/point-packages'
import { captureBuyer, type AppleBuyer } from './buyer'
import { AppleStoreError } from './purchase-errors'
import { appleProducts } from './store-queue'

const offersSchema = v.object({
  /** Marks what this account buys in the store's queue. */
  appAccountToken: nonEmpty,
  /** The store may also sell what isn't points. */
  items: readableEntries(v.object({ productId: v.string(), points: v.number() })),
  /** The server names each purchase by itself. */
  purchaseAttempts: v.optional(v.boolean()),
})
/**
 * Kept apart from the offers so that an unknown environment gets a message of its own.
 */
const environmentSchema = v.object({ environment: v.picklist(['Production', 'Sandbox']) })

/** What the server sells by the phone's store, to whom. */
export interface AppleCatalog extends v.InferOutput<typeof offersSchema>, v.InferOutput<typeof environmentSchema> {
  buyer: AppleBuyer
}

export interface ApplePrice {
  currency: string
  amount: number
  /** As people write it in the store's country. */
  label: string
}
export interface ApplePackage extends PointPackage {
  priceLabel: string
  applePrice: ApplePrice
}

const NOT_OPEN = '当前服务尚未开放 Apple 积分购买，请稍后重试。'

function describeFailure(error: unknown): string {
  // A failure without a status counts as 0 and falls through to the advice about the network. 503
  // is tested before the general 500 range, so it reads as not open yet and not as an outage.
  const status = failureFacts(error).status ?? 0
  if (status === 401 || status === 403) return '登录状态已失效或账号不属于当前服务，请重新登录后购买。'
  if (status === 404 || status === 503) return NOT_OPEN
  if (status >= 500) return '积分服务暂时不可用，请稍后重试。'
  return '无法连接积分服务，请检查网络及 App 的本地网络权限后重试。'
}

export async function fetchAppleCatalog(buyer: AppleBuyer): Promise<AppleCatalog> {
  // Asserted before the request, on failure and after success. In the failure branch it comes
  // first, so an error about the buyer wins over the server's.
  buyer.assert()
  const reply = await getConsumerApiClient()
    .request('/api/v1/apple-iap/products')
    .catch((error: unknown) => {
      buyer.assert()
      throw new AppleStoreError(describeFailure(error))
    })
  buyer.assert()
  // A reply that is no object becomes an empty one, which fails for lack of the account token and
  // reads as not open.
  const data = isObjectRecord(reply.data) ? reply.data : {}
  const offers = v.safeParse(offersSchema, data)
  if (!offers.success) throw new AppleStoreError(NOT_OPEN)
  const environment = v.safeParse(environmentSchema, data)
  if (!environment.success) throw new AppleStoreError('暂时无法确认 Apple 支付环境，请稍后重试。')
  return { ...offers.output, ...environment.output, buyer }
}

/** "zh_CN@currency=CNY": how prices are written, and in which money. */
export function readApplePrice({ price, pricelocal }: AppStoreProduct): ApplePrice {
  // "zh_CN@currency=CNY" gives "CNY". An empty price would turn into 0, which the check below
  // refuses along with negative and unreadable amounts.
  const currency = /currency=([A-Z]{3})/.exec(pricelocal)?.[1]
  const amount = Number(price)
  if (!currency || !Number.isFinite(amount) || amount <= 0) {
    throw new AppleStoreError('App Store 商品价格暂不可用，请稍后重试。')
  }
  // Intl expects hyphens, so "zh_CN@currency=CNY" becomes "zh-CN". With nothing before the @ the
  // locale is en-US.
  const locale = pricelocal.split('@', 1)[0]?.replaceAll('_', '-') || 'en-US'
  try {
    return { currency, amount, label: new Intl.NumberFormat(locale, { style: 'currency', currency }).format(amount) }
  } catch {
    // Intl throws on a malformed locale tag; the price is then still shown, for example as "CNY
    // 6".
    return { currency, amount, label: `${currency} ${amount}` }
  }
}

/** What can be bought, in the server's order, at the store's prices. */
export async function loadApplePackages(): Promise<{ catalog: AppleCatalog; packages: ApplePackage[] }> {
  const buyer = captureBuyer()
  const catalog = await fetchAppleCatalog(buyer)
  // An empty offer is a valid result and the store isn't asked. Offers of which the store knows
  // none are an error instead, thrown at the end.
  if (catalog.items.length === 0) return { catalog, packages: [] }
  const products = await appleProducts(catalog.items.map(({ productId }) => productId))
  buyer.assert()
  // A product the store doesn't return is left out without failing the rest, but one with an
  // unreadable price fails the whole load.
  const packages = catalog.items.flatMap(({ productId: id, points }) => {
    const product = products.find(({ productid }) => productid === id)
    if (!product) return []
    const applePrice = readApplePrice(product)
    // amountMinor is 0 because the real price is in applePrice, so it must not be shown as the
    // cost.
    return [{ id, points, amountMinor: 0, description: '', priceLabel: applePrice.label, applePrice }]
  })
  if (packages.length === 0) {
    throw new AppleStoreError('App Store 未返回可购买的积分包，请确认商店账号地区后重试。')
  }
  return { catalog, packages }
}
