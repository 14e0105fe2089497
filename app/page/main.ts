/** Runs before the main window's page, and before pages of the web service that it opens in a window. */
import { publish } from './application.ts';
import { answerProofRequests } from './deviceProof.ts';
import { pageInterface } from './pageInterface.ts';

publish('qk', pageInterface);
publish('env', { NODE_ENV: process.env.NODE_ENV });
answerProofRequests(hostPage.argument('web-service-origin'));
