import { build } from 'vite'
import { fileHost } from './fileHost'

/** The tests run on the production build with the stand-ins for the payment apps and WeChat. */
export default async function buildForTests() {
  await build({ mode: 'sandbox', logLevel: 'warn', plugins: [fileHost] })
}
