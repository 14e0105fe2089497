import type { BaseMediator } from './BaseMediator.ts';
import type { Responds } from './events.ts';

/** Nothing calls this: the compiler checks that these lines compile and that the marked ones do not. */
export function typesOfTheBus(bus: BaseMediator) {
  bus.notification('SVG.COMPLETE_PDF_TO_SVG', { job_id: 'a' });
  bus.notification('NestSettingsChanged');
  // @ts-expect-error a misspelt event
  bus.notification('SVG.COMPLETE_PDF_TO_SGV', { job_id: 'a' });
  // @ts-expect-error a wrong payload
  bus.notification('SVG.COMPLETE_PDF_TO_SVG', { jobId: 'a' });
  // @ts-expect-error a missing payload
  bus.notification('CompletePdfToSvg');
  // @ts-expect-error a request is no notification
  bus.notification('GetHotFolder');
  // @ts-expect-error a wrong question
  bus.request('DB.GET_JOB_DATA', 'a');
  // @ts-expect-error the observer expects another payload
  bus.addObserver('CompletePdfToSvg', null, (data: { path: string }) => data.path);

  class Sound implements Responds<'GetNestedUuids'> {
    respondToGetNestedUuids = () => ['a'];
  }
  class Misspelt {
    respondToGetNestedUuid() {}
  }
  class WrongAnswer {
    respondToGetNestedUuids() {
      return 1;
    }
  }
  bus.setMediators({ sound: new Sound() });
  // @ts-expect-error no such event
  bus.setMediators({ misspelt: new Misspelt() });
  // @ts-expect-error the askers expect a list
  bus.setMediators({ wrong: new WrongAnswer() });
}
