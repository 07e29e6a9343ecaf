#pragma once

namespace AVE {

// How good a network measurement is: a score from 1 (bad; 0 for a line that failed) to 100, and a
// grade from 0 (best) to 4 (worst).
struct NetQuality {
    int score = 100;
    int grade = 0;
};

int NetGradeFromScore(int score);
int NetScoreFromDelay(int delayMs);
int NetScoreFromLoss(int loss);  // in 1/256

// Bytes that wait to be sent, against the size of a queue that is hopeless.
NetQuality NetGradeFromSendQueue(int queuedBytes, int referenceSize);
NetQuality NetGradeFromElapsed(int elapsedMs);
NetQuality NetGradeFromDelayOffset(int value);
NetQuality NetGradeFromTenths(int value);
NetQuality NetGradeFromSignal(double level);
NetQuality NetGradeFromDelayAndLoss(int delayMs, int loss);

// How far a rate of bits per second falls short of the expected one, 1 for not at all. Unless
// "proportional", a shortfall counts less the higher the actual rate still is.
float NetRateFactor(int expected, int actual, bool proportional);

}  // namespace AVE
