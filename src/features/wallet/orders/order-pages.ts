import { goBack, goUp, pageStack, redirectPage, topPage, type NavigationOutcome } from '@/platform/page-host'
import type { OrderTab } from './use-my-orders'

const MY_ORDERS = '/pages/me/my-orders'

/** One step back from an order, also when it was the first page. */
export const leaveOrder = (tab: OrderTab): Promise<NavigationOutcome> => goUp(MY_ORDERS, { tab })

/** To all orders, also when another page led to this one. */
export const returnToOrders = (tab: OrderTab): Promise<NavigationOutcome> =>
  `/${pageStack().at(-2)?.route}` === MY_ORDERS ? goBack() : redirectPage(topPage(), MY_ORDERS, { tab })
