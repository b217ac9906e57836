// Of a link object that stands for no unit and yet uses type definitions: reserves them with whoever needs the object.
#pragma once

class KQReservation;

class TypedefReferHelper {
public:
    virtual void ReserveUnreserveTypedefs(KQReservation* reservation, bool reserve) = 0;

protected:
    ~TypedefReferHelper() = default;
};
