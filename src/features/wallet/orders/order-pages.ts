import { goBack, goBackOr, pageStack, redirectPage, type NavigationOutcome } from '@/platform/page-host'
import type { OrderTab } from './use-my-orders'

const MY_ORDERS = 'pages/me/my-orders'

const openOrders = (tab: OrderTab): Promise<NavigationOutcome> => redirectPage(`/${MY_ORDERS}`, { tab })

/** One step back from an order, also when it was the first page. */
export const leaveOrder = (tab: OrderTab): Promise<NavigationOutcome> => goBackOr(() => openOrders(tab))

/** To all orders, also when another page led to this one. */
export const returnToOrders = (tab: OrderTab): Promise<NavigationOutcome> =>
  pageStack().at(-2)?.route === MY_ORDERS ? goBack() : openOrders(tab)
