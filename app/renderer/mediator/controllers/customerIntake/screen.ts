import type { Screen } from '../../Screen.ts';
import { CustomerIntakeMediator } from './entry/CustomerIntakeMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    customerIntakeMediator: CustomerIntakeMediator;
  }
}

export const customerIntake: Screen = {
  menu: { id: 'customer-intake', icon: 'intake', text: 'menu.customerIntake', feature: 'intake' },
  controllers: {
    customerIntakeMediator: CustomerIntakeMediator,
  },
  view: {
    enter: ({ customerIntakeMediator }) => customerIntakeMediator.enter(),
    leave: ({ customerIntakeMediator }) => customerIntakeMediator.leave(),
  },
  start: ({ customerIntakeMediator }) => customerIntakeMediator.startupEnter(),
  buttons: ['intakeSettingsBtn'],
};
