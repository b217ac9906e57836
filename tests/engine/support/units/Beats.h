// The code of units that go on at moments a millisecond apart, ten times.
ResumePoint Main(struct QElement* element)
{
    int waited = 0;
    for (int i = 0; i < 10; i++) {
        const unsigned moment = MilliSecs() + 1;
        waited += RealWait(gElement->runner, moment, MilliSecs(), 0);
    }
    Set_waits(waited);
    return RunIsDone();
}
