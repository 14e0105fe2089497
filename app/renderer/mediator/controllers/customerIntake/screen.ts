import type { Screen } from '../../Screen.ts';
import { DirectIntakeMediator } from './direct/DirectIntakeMediator.ts';
import { CustomerIntakeMediator } from './entry/CustomerIntakeMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    customerIntakeMediator: CustomerIntakeMediator;
    directIntakeMediator: DirectIntakeMediator;
  }
}

export const customerIntake: Screen = {
  menu: { id: 'customer-intake', icon: 'intake', text: 'menu.customerIntake', feature: 'intake' },
  controllers: {
    customerIntakeMediator: CustomerIntakeMediator,
    directIntakeMediator: DirectIntakeMediator,
  },
  view: {
    enter: ({ customerIntakeMediator }) => customerIntakeMediator.enter(),
    leave: ({ customerIntakeMediator }) => customerIntakeMediator.leave(),
  },
  start: ({ customerIntakeMediator }) => customerIntakeMediator.startupEnter(),
  buttons: ['intakeSettingsBtn', 'intakeDirectAddBtn'],
};
