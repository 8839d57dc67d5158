import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { filled, positiveInteger, readableEntries } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { formatYuan } from '../payments/money-texts'

const amount = positiveInteger
const packagesSchema = readableEntries(
  v.pipe(
    v.object({ packageId: filled, pointsGranted: amount, priceCnyMinor: amount }),
    v.transform(({ packageId: id, pointsGranted: points, priceCnyMinor: amountMinor }) => ({
      id,
      points,
      amountMinor,
      description: '',
    })),
  ),
)
/** Points that are sold together, at a price in fen. */
export type PointPackage = Readonly<v.InferOutput<typeof packagesSchema>[number]> & {
  /** As the phone's own store writes the price. */
  readonly priceLabel?: string
}

export const priceOf = ({ priceLabel, amountMinor }: PointPackage): string => priceLabel ?? formatYuan(amountMinor)

/** Cheapest first. Fails as the request does. */
export async function fetchPointPackages(): Promise<PointPackage[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/point-packages')
  const packages = v.safeParse(packagesSchema, isObjectRecord(data) ? data.items : [])
  return packages.success ? packages.output.sort((one, other) => one.amountMinor - other.amountMinor) : []
}
