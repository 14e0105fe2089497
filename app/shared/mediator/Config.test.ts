/*
 * Checks how the configuration of a process is created, reads its environment, names events and
 * freezes its tables, and how a deployment's addresses follow from its origin. The object lives in
 * a global slot, so tests empty that slot to get a new one, and the process's own object is put
 * back after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import messageTypes from '../message_types.json' with { type: 'json' };
import { webServiceAddresses } from '../webService.ts';
import { Config } from './Config.ts';

const slot = globalThis as { __moxtrel_config?: Config };
const processConfig = slot.__moxtrel_config;

/** The configuration that a new process would have. */
function freshConfig(environment: Record<string, string> = {}): Config {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  // While the slot is filled, the constructor returns the object in it. The variables are stubbed
  // before this, since the fields read them during construction.
  delete slot.__moxtrel_config;
  return new Config();
}

beforeEach(() => vi.unstubAllEnvs());
afterEach(() => {
  slot.__moxtrel_config = processConfig;
});

it('is one object in a process', () => {
  const config = freshConfig();
  config.nestOptions.gap = 9;
  expect(new Config()).toBe(config);
  expect(Config.instance.nestOptions.gap).toBe(9);
});

// For the first field 0 counts as not set and gives 4, while -3 is raised to 1. For the interval 0
// is a real value that turns the check off, and -5 is raised to it. Text that is no number gives
// the default.
it.each([
  ['intakeMaxConcurrent', 'QK_INTAKE_MAX_CONCURRENT', { '': 4, '0': 4, '-3': 1, many: 4, '6': 6 }],
  [
    'intakePollIntervalMs',
    'QK_INTAKE_POLL_INTERVAL_MS',
    { '': 300_000, '0': 0, '-5': 0, often: 300_000, '60000': 60_000 },
  ],
] as const)('reads %s', (field, variable, cases) => {
  for (const [text, value] of Object.entries(cases)) expect(freshConfig({ [variable]: text })[field], text).toBe(value);
});

it('takes addresses from the environment unless they are empty', () => {
  const { remoteWsUrl } = freshConfig();
  expect(freshConfig({ QK_REMOTE_WS_URL: '' }).remoteWsUrl).toBe(remoteWsUrl);
  expect(freshConfig({ QK_REMOTE_WS_URL: 'ws://127.0.0.1:1' }).remoteWsUrl).toBe('ws://127.0.0.1:1');
});

it('starts the engine of the folder that QK_TOOL_DIR names', () => {
  const config = freshConfig();
  expect([config.pythonPath, config.cliPath]).toEqual(['', '']);
  config.useDevelopmentEngine('/usr/bin/node', '/bridge/engine.js');
  expect([config.pythonPath, config.cliPath]).toEqual(['/usr/bin/node', '/bridge/engine.js']);
  // Read at the call, so the same object can be used again. Trailing slashes go, and only the
  // script's file name is kept: `/other/engine.js`.
  vi.stubEnv('QK_TOOL_DIR', '/other//');
  config.useDevelopmentEngine('/usr/bin/node', '/bridge/engine.js');
  expect(config.cliPath).toBe('/other/engine.js');
});

it('names events from its table first, then from the message types', () => {
  const config = freshConfig();
  const names = () =>
    ['SERVER.TOKEN_VALID', 'COMMON.LOGIN', 'QK.IDENTITY', 'SOCKET.MESSAGE_TYPES'].map((key) => config.getEvent(key));
  expect(names()).toEqual(['ServerToTokenValid', undefined, undefined, undefined]);
  // Installing freezes the table deeply; the clone keeps the imported one as it was.
  config.setMessageTypes(structuredClone(messageTypes));
  // `SOCKET.MESSAGE_TYPES` now leads to a table instead of a text, so it still names no event.
  expect(names()).toEqual(['ServerToTokenValid', 'CommonLogin', 'QkIdentity', undefined]);
  expect(config.getEvent('NO_GROUP.ENTRY')).toBeUndefined();
  expect(config.getEvent('constructor.name')).toBeUndefined();
});

it('freezes the events with the message types, and no options', () => {
  const config = freshConfig();
  const events = config.EVENTS as unknown as Record<string, Record<string, string>>;
  // Each configuration clones the event table, so this entry stays within this test.
  events.NEST!.EXTRA = 'Extra';
  config.setMessageTypes(structuredClone(messageTypes));
  expect(() => (events.NEST!.START_NESTING = 'Other')).toThrow();
  expect(() => (events.SOCKET!.MESSAGE_TYPES = 'none')).toThrow();
  expect(config.getEvent('NEST.EXTRA')).toBe('Extra');
  // Would throw if the options were frozen too.
  config.nestOptions.gap = 3;
});

it('derives the addresses of a deployment from its origin', () => {
  expect(webServiceAddresses('{"origin":"https://print.example:8443/","cookieDomain":"example"}')).toMatchObject({
    origin: 'https://print.example:8443',
    gateway: 'wss://print.example:8443',
    cookieDomain: 'example',
    managerPage: 'https://print.example:8443/bridge/manager/',
  });
});
