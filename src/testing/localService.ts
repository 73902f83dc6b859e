// The one door from the app's tests to the local service.
export { createService, type LocalService } from '../../sandbox/service'
export { Orders } from '../../sandbox/account/Orders'
export type { Fault } from '../../sandbox/Faults'
