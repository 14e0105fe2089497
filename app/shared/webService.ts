import { environment } from './environment.ts';

/**
 * Where the web service lives. These are settings of a deployment: the reserved host names below answer nowhere.
 * `QK_WEB_SERVICE` replaces them, as a JSON record such as `{"origin":"https://print.example"}`; what it leaves out
 * then follows from its origin.
 */
export interface WebServiceHosts {
  /** Scheme and host of the admin, manager, shop and login pages and of the requests. */
  origin: string;
  /** The WebSocket gateway. */
  gateway: string;
  /** The feed of the application's releases. */
  releases: string;
  /** The domain that the web service's hosts share for their cookies. */
  cookieDomain: string;
}

const reserved: WebServiceHosts = {
  origin: 'https://www.moxtrel.invalid',
  gateway: 'wss://gateway.moxtrel.invalid',
  releases: 'https://releases.moxtrel.invalid/releases',
  cookieDomain: 'moxtrel.invalid',
};

export function webServiceAddresses(deployment?: string) {
  const { origin, gateway, releases, cookieDomain } = deployment ? hostsOf(deployment) : reserved;
  return {
    origin,
    gateway,
    releases,
    cookieDomain,
    adminPage: `${origin}/login/?qk_app=1`,
    managerPage: `${origin}/bridge/manager/`,
    shopPages: `${origin}/shop/`,
    /** The page where the user logs in with the system's browser. */
    loginPage: `${origin}/login`,
  } as const;
}

/** The addresses of this deployment. */
export const webService = webServiceAddresses(environment('QK_WEB_SERVICE'));

function hostsOf(deployment: string): WebServiceHosts {
  const given = parseRecord(deployment);
  const { origin, host, hostname } = new URL(given.origin ?? reserved.origin);
  return {
    gateway: `${origin.startsWith('https:') ? 'wss' : 'ws'}://${host}`,
    releases: `${origin}/releases`,
    cookieDomain: hostname,
    ...given,
    origin,
  };
}

function parseRecord(deployment: string): Partial<WebServiceHosts> {
  try {
    return JSON.parse(deployment);
  } catch {
    throw new Error(`QK_WEB_SERVICE must be a JSON record such as {"origin":"https://print.example"}: ${deployment}`);
  }
}
