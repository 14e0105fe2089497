/** What tests of the window take for `app/testApplication.ts` when they run on Windows (vitest.config.ts). */
export { exitOf, freePort } from '../../app/testApplication.ts';
export { WindowsApplication as TestApplication } from './WindowsApplication.ts';
