import { join } from 'node:path';
import { SerialQueue } from '../../shared/serial.ts';
import { webService } from '../../shared/webService.ts';
import type { ShellContext, Views } from '../context.ts';
import { imposeAnswers } from '../impose/imposeChannels.ts';
import { DirectIntake } from '../intake/DirectIntake.ts';
import { DirectRemote } from '../intake/DirectRemote.ts';
import { intakeAnswers } from '../intake/intakeChannels.ts';
import { JobsTaskbar } from '../intake/JobsTaskbar.ts';
import { KeyThrottle } from '../intake/KeyThrottle.ts';
import { submissionAnswers } from '../intake/submissionChannels.ts';
import { AdminLogin } from '../login/AdminLogin.ts';
import { LoginSession } from '../login/LoginSession.ts';
import { loginAnswers } from '../login/loginChannels.ts';
import { AdminCookies } from './AdminCookies.ts';
import { AdminView } from './AdminView.ts';
import { prepareAdminPartition } from './adminPartition.ts';
import { LoginWindow } from './LoginWindow.ts';
import { ManagerView } from './ManagerView.ts';
import { openMainWindow } from './mainWindow.ts';
import { adminAnswers, hearViewMessages } from './viewChannels.ts';

/** The main window, the pages of the web service inside it, the login, and what all of these may ask. */
export function createViews(shell: ShellContext) {
  const { host, runtime, stage, bus } = shell;
  const inUserData = (name: string) => join(runtime.userDataDir, name);

  const session = new LoginSession(inUserData('qk_auth_session.json'));
  const loginWindow = new LoginWindow(shell);
  const login = new AdminLogin(shell, session, webService.loginPage, (address) => void loginWindow.show(address));

  const directRemote = new DirectRemote(shell);
  const directIntake = new DirectIntake(shell, session, (id) => directRemote.forwardNew(id));
  const resultChanges = new KeyThrottle((submit_id) =>
    stage.managerPage?.send('qk:intake:result-changed', { submit_id }),
  );

  const taskbar = new JobsTaskbar(shell);

  // A window shows one embedded view at a time, so both take their steps in one line.
  const steps = new SerialQueue();
  const cookies = new AdminCookies(host, inUserData('admin_cookies_backup.json'));
  prepareAdminPartition(cookies.session);
  const adminView = new AdminView(shell, cookies, steps);
  const managerView = new ManagerView(shell, directRemote, () => login.handoff, steps);

  hearViewMessages(shell, managerView, adminView);
  directRemote.hearManagerPage();

  return {
    answers: {
      ...adminAnswers(adminView),
      ...loginAnswers(shell, login, session, () => cookies.clear()),
      ...submissionAnswers(shell),
      ...intakeAnswers(shell),
      ...imposeAnswers(shell),
      ...directIntake.answers(),
      ...directRemote.answers(),
    },
    openMainWindow: () =>
      openMainWindow(shell, () => {
        adminView.layOut();
        managerView.layOut();
      }),
    observeAdminEvents() {
      bus.addObserver('AdminNavigate', adminView, ({ url }) => adminView.navigate(url));
      bus.addObserver('AdminLogout', adminView, () => adminView.logOut());
    },
    saveAdminCookieBackup: () => cookies.save(),
    bringBackAdminLogin: () => cookies.ready(),
    completeAdminLogin: (completion) => void login.complete(completion),
    resolveAuthInitAck: (acknowledgement) => login.acknowledge(acknowledgement),
    showIntakeProgress: (snapshot) => taskbar.show(snapshot),
    pushIntakeResultChanged: (submitId) => resultChanges.notify(String(submitId ?? '')),
    forwardDirectChanged: (id) => directRemote.forwardChanged(id),
  } satisfies Views & { answers: object };
}
