/*
 * Joins the account routes, the sandbox controls, the regular upkeep and the seeding into one
 * feature. It holds no state; each function works on the sandbox it is given.
 */
import type { Feature } from '../Feature.ts'
import { couponRoutes } from './couponRoutes.ts'
import { developerRoutes } from './developerRoutes.ts'
import { invoiceDocuments, invoiceRoutes } from './invoiceRoutes.ts'
import { ledgerRoutes } from './ledgerRoutes.ts'
import { cashier, orderRoutes } from './orderRoutes.ts'
import { Orders } from './Orders.ts'
import { portraitRoutes } from './portraitRoutes.ts'
import { securityRoutes } from './securityRoutes.ts'
import { seedAccount } from './seed.ts'
import { userRoutes } from './userRoutes.ts'

export const account: Feature = {
  routes: [
    userRoutes,
    securityRoutes,
    portraitRoutes,
    ledgerRoutes,
    orderRoutes,
    couponRoutes,
    invoiceRoutes,
    developerRoutes,
  ],
  // The cashier and the invoice documents share one router, kept apart from the service routes
  // above.
  controls(sandbox) {
    const routes = cashier(sandbox)
    routes.route('/', invoiceDocuments(sandbox))
    return routes
  },
  // Unpaid orders past their time are closed here, which also releases their coupons.
  settle: (sandbox) => sandbox.part(Orders).closeStale(),
  seed: seedAccount,
}
